/**
 * Gives the English for the messages that mark the start and end of a shift. The wording depends
 * on what the phone can do: clock the worker in once the app is open, not see where they are, or
 * leave the check-in or ending the shift to them. The two titles stand alone, while each longer
 * message carries {{time}}, which must keep that name in key and value: with 07:00, it reads "Your
 * shift has started (07:00)".
 */
export const scheduleTexts = {
  'Programul a început': 'Your shift has started',
  'Programul tău a început ({{time}}). Deschide aplicația ca să te pontăm automat — așa ești sigur că pontajul a fost înregistrat.':
    'Your shift has started ({{time}}). Open the app so that we can clock you in — then you know that your attendance is recorded.',
  'Programul tău a început ({{time}}). Telefonul nu vede unde ești: dacă nu ești încă pontat, deschide aplicația.':
    'Your shift has started ({{time}}). Your phone cannot see where you are: if you are not checked in yet, open the app.',
  'Programul tău a început ({{time}}). Deschide aplicația și pontează-te.':
    'Your shift has started ({{time}}). Open the app and check in.',
  'Programul s-a terminat': 'Your shift is over',
  'S-a terminat programul ({{time}}). Deschide aplicația ca să confirmăm depontarea.':
    'Your shift is over ({{time}}). Open the app so that we can confirm your clock-out.',
  'S-a terminat programul ({{time}}). Deschide aplicația și încheie tura.':
    'Your shift is over ({{time}}). Open the app and end your shift.',
} as const;
