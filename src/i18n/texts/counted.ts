/**
 * Builds the texts whose wording depends on a number, in Romanian and English together. A call to
 * `counted` takes one base text and its wordings, and returns two small tables whose keys are that
 * base text plus a plural ending; `countedTexts` collects the results in a list. Unlike the plain
 * text tables, Romanian needs entries here as well, since the base text alone cannot serve 1, 5
 * and 20 alike. Keys and endings have to stay in step with `pluralSuffix`, or a lookup misses its
 * wording.
 */
interface CountedText {
  /**
   * Holds three keys per text, ending in _0, _1 and _2, and none without an ending. Romanian
   * grammar asks for three wordings: 1 prezent, 5 prezenți, 20 de prezenți.
   */
  ro: Readonly<Record<string, string>>;
  /**
   * Holds two keys per text: the bare base text carries the singular and the _plural ending
   * carries the rest. A lookup by the base text alone therefore finds the singular here, as in
   * “{{count}} day worked”, while `ro` has nothing under that key.
   */
  en: Readonly<Record<string, string>>;
}

/** A text whose wording follows its `count`; the endings are those of `pluralSuffix`. */
function counted(
  text: string,
  ro: { one: string; few: string; many: string },
  en: { one: string; other: string },
): CountedText {
  // Computed keys derive all five entries from one `text`, so the two languages cannot drift apart
  // on the base. For '{{count}} zile lucrate', `ro` gets '{{count}} zile lucrate_0' with
  // “{{count}} zi lucrată”, then _1 with “{{count}} zile lucrate” and _2 with “{{count}} de zile
  // lucrate”; `en` gets '{{count}} zile lucrate' and '{{count}} zile lucrate_plural'. The
  // placeholder stays unfilled in both key and wording, so one entry serves different numbers.
  return {
    ro: { [`${text}_0`]: ro.one, [`${text}_1`]: ro.few, [`${text}_2`]: ro.many },
    en: { [text]: en.one, [`${text}_plural`]: en.other },
  };
}

/**
 * The base text of an entry repeats its `few` wording, so editing one calls for editing the other.
 * `many` adds “de” only where a noun follows the number: “20 de zile”, but “20 nu s-au trimis” and
 * “Notificări, 20 necitite”. Forms that read alike are still spelled out, because `counted`
 * requires them all. The stock text at the end shows {{amount}} and not {{count}}, so its count
 * only picks between “lipsește” and “lipsesc”. The entry with {{team}} likewise needs a second
 * value besides the count.
 */
export const countedTexts: readonly CountedText[] = [
  counted(
    '{{count}} prezenți',
    { one: '{{count}} prezent', few: '{{count}} prezenți', many: '{{count}} de prezenți' },
    { one: '{{count}} present', other: '{{count}} present' },
  ),
  counted(
    '{{count}} pontaje de verificat',
    {
      one: '{{count}} pontaj de verificat',
      few: '{{count}} pontaje de verificat',
      many: '{{count}} de pontaje de verificat',
    },
    { one: '{{count}} attendance record to review', other: '{{count}} attendance records to review' },
  ),
  counted(
    '{{count}} pontaje nesincronizate',
    {
      one: '{{count}} pontaj nesincronizat',
      few: '{{count}} pontaje nesincronizate',
      many: '{{count}} de pontaje nesincronizate',
    },
    { one: '{{count}} attendance record not synced', other: '{{count}} attendance records not synced' },
  ),
  counted(
    '{{count}} contestații salvate pe telefon așteaptă trimiterea.',
    {
      one: '{{count}} contestație salvată pe telefon așteaptă trimiterea.',
      few: '{{count}} contestații salvate pe telefon așteaptă trimiterea.',
      many: '{{count}} de contestații salvate pe telefon așteaptă trimiterea.',
    },
    {
      one: '{{count}} dispute saved on your phone is waiting to be sent.',
      other: '{{count}} disputes saved on your phone are waiting to be sent.',
    },
  ),
  counted(
    '{{count}} nu s-au trimis',
    { one: '{{count}} nu s-a trimis', few: '{{count}} nu s-au trimis', many: '{{count}} nu s-au trimis' },
    { one: '{{count}} not sent', other: '{{count}} not sent' },
  ),
  counted(
    '{{count}} membri · grup comun',
    {
      one: '{{count}} membru · grup comun',
      few: '{{count}} membri · grup comun',
      many: '{{count}} de membri · grup comun',
    },
    { one: '{{count}} member · shared group', other: '{{count}} members · shared group' },
  ),
  counted(
    '{{count}} zile lucrate',
    { one: '{{count}} zi lucrată', few: '{{count}} zile lucrate', many: '{{count}} de zile lucrate' },
    { one: '{{count}} day worked', other: '{{count}} days worked' },
  ),
  counted(
    'Aprobate pentru salariu · {{count}} zile',
    {
      one: 'Aprobate pentru salariu · {{count}} zi',
      few: 'Aprobate pentru salariu · {{count}} zile',
      many: 'Aprobate pentru salariu · {{count}} de zile',
    },
    { one: 'Approved for pay · {{count}} day', other: 'Approved for pay · {{count}} days' },
  ),
  counted(
    '{{count}} zile aprobate pentru salariu',
    {
      one: '{{count}} zi aprobată pentru salariu',
      few: '{{count}} zile aprobate pentru salariu',
      many: '{{count}} de zile aprobate pentru salariu',
    },
    { one: '{{count}} day approved for pay', other: '{{count}} days approved for pay' },
  ),
  counted(
    '{{count}} zile lucrate luna asta',
    {
      one: '{{count}} zi lucrată luna asta',
      few: '{{count}} zile lucrate luna asta',
      many: '{{count}} de zile lucrate luna asta',
    },
    { one: '{{count}} day worked this month', other: '{{count}} days worked this month' },
  ),
  counted(
    '{{count}} zile plătite',
    { one: '{{count}} zi plătită', few: '{{count}} zile plătite', many: '{{count}} de zile plătite' },
    { one: '{{count}} paid day', other: '{{count}} paid days' },
  ),
  counted(
    'plătibile · {{count}} zile',
    {
      one: 'plătibile · {{count}} zi',
      few: 'plătibile · {{count}} zile',
      many: 'plătibile · {{count}} de zile',
    },
    { one: 'payable · {{count}} day', other: 'payable · {{count}} days' },
  ),
  counted(
    '{{count}} acțiuni sunt salvate pe telefon și se trimit automat.',
    {
      one: '{{count}} acțiune este salvată pe telefon și se trimite automat.',
      few: '{{count}} acțiuni sunt salvate pe telefon și se trimit automat.',
      many: '{{count}} de acțiuni sunt salvate pe telefon și se trimit automat.',
    },
    {
      one: '{{count}} action is saved on the phone and is sent automatically.',
      other: '{{count}} actions are saved on the phone and are sent automatically.',
    },
  ),
  counted(
    'Ai {{count}} pontaje critice nesincronizate. Reautentificarea este obligatorie.',
    {
      one: 'Ai {{count}} pontaj critic nesincronizat. Reautentificarea este obligatorie.',
      few: 'Ai {{count}} pontaje critice nesincronizate. Reautentificarea este obligatorie.',
      many: 'Ai {{count}} de pontaje critice nesincronizate. Reautentificarea este obligatorie.',
    },
    {
      one: 'You have {{count}} unsynced attendance record that matters. You have to sign in again.',
      other: 'You have {{count}} unsynced attendance records that matter. You have to sign in again.',
    },
  ),
  counted(
    'Notificări, {{count}} necitite',
    {
      one: 'Notificări, {{count}} necitită',
      few: 'Notificări, {{count}} necitite',
      many: 'Notificări, {{count}} necitite',
    },
    { one: 'Notifications, {{count}} unread', other: 'Notifications, {{count}} unread' },
  ),
  counted(
    '{{team}}, {{count}} mesaje necitite',
    {
      one: '{{team}}, {{count}} mesaj necitit',
      few: '{{team}}, {{count}} mesaje necitite',
      many: '{{team}}, {{count}} de mesaje necitite',
    },
    { one: '{{team}}, {{count}} unread message', other: '{{team}}, {{count}} unread messages' },
  ),
  counted(
    'Așteaptă stoc: lipsesc {{amount}}',
    {
      one: 'Așteaptă stoc: lipsește {{amount}}',
      few: 'Așteaptă stoc: lipsesc {{amount}}',
      many: 'Așteaptă stoc: lipsesc {{amount}}',
    },
    { one: 'Waits for stock: {{amount}} missing', other: 'Waits for stock: {{amount}} missing' },
  ),
];
