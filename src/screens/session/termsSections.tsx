/*
 * Supplies the text of the terms as a list of titled sections, each with an icon and a ready-made
 * body. getSections translates the strings and wraps them in small presentational components
 * defined further down, which share one style sheet. Those components only lay out what they are
 * given, except for the privacy link, which reads the auth store when it is drawn. The wording
 * makes statements to workers about GPS, retention and their rights, so a change in what the
 * application does may call for a change here too.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { Icon, type IconName } from '@/components/Icon';
import { openScreen } from '@/components/openScreen';
import { layout, type } from '@/components/pageStyles';
import { TextLink } from '@/components/TextLink';
import { FontScaleText } from '@/components/text';
import { supportEmail, supportPhone } from '@/config/supportContact';
import { copy } from '@/i18n';
import { useAuthStore } from '@/store/authStore';
import { INK_SURFACES, TONES } from '@/theme/ink';
import { hasYetToChoose } from '../tabs/useTabRedirects';

/**
 * One entry of the list that getSections returns; whoever draws it decides how the icon, title and
 * body are placed.
 */
interface TermsSection {
  icon: IconName;
  /**
   * Already translated and already numbered, so it is to be shown as it stands.
   */
  title: string;
  /**
   * Holds elements, not drawn output: the components inside run when the body is rendered. That is
   * why PrivacyLink can use a hook although getSections itself is a plain function and uses none.
   */
  body: ReactNode;
}

/** Looked up at each drawing, so that a change of language shows at once. */
export function getSections(): TermsSection[] {
  // Joined outside copy, so the word "Email" reads the same in each language. The telephone line
  // in the last section goes through copy instead, with the number passed in as {{phone}}, which
  // lets a translation put it where its grammar wants it.
  const email = `Email: ${supportEmail()}`;
  // The array order is the reading order, and the number is typed into each title, so inserting or
  // moving a section means renumbering the titles after it. The texts rely on the order as well:
  // section 2 ends by pointing to the rules "de mai jos", which are those on GPS in section 3.
  // Each string handed to copy is the Romanian source text itself, so rewording one also changes
  // what copy is asked for.
  return [
    {
      icon: 'time-outline',
      title: copy('1 · Ce face aplicația'),
      body: (
        <>
          <PT>{copy('Orvanta este o aplicație de pontaj automat pentru firmele din România. Ea îți oferă:')}</PT>
          <Bullet>{copy('Înregistrarea automată a orelor de muncă (sosire și plecare)')}</Bullet>
          <Bullet>{copy('Verificarea prezenței la locul de muncă prin GPS')}</Bullet>
          <Bullet>{copy('Rapoarte de pontaj pentru angajator')}</Bullet>
          <Bullet>{copy('Ajutor pentru evidența timpului de muncă')}</Bullet>
        </>
      ),
    },
    {
      icon: 'eye-outline',
      title: copy('2 · Ce date colectăm'),
      body: (
        <>
          <PT>{copy('Pentru pontaj, aplicația poate înregistra:')}</PT>
          <YesNo yes>{copy('Ora sosirii și ora plecării — ca să nu pierzi niciun minut muncit')}</YesNo>
          <YesNo yes>
            {copy('Punctele GPS din tură — ca să prindem greșelile de pontaj și să-ți fie plătite corect orele')}
          </YesNo>
          <YesNo yes>
            {copy('Activitatea din tură, pașii și distanța — ca să știm că telefonul e la tine, nu uitat undeva')}
          </YesNo>
          <YesNo yes>{copy('Timpul total lucrat pe zi — ca să vezi exact orele tale')}</YesNo>
          <YesNo yes>
            {copy(
              'Pozele, notele vocale și mesajele pe care alegi să le trimiți — dovezi de lucru, probleme, conversația cu biroul',
            )}
          </YesNo>
          <SubHdr>{copy('Nu colectăm')}</SubHdr>
          <YesNo yes={false}>{copy('Istoricul deplasărilor tale personale, în afara programului autorizat')}</YesNo>
          <YesNo yes={false}>{copy('Ce faci în alte aplicații sau pe internet')}</YesNo>
          <YesNo yes={false}>
            {copy('Celelalte poze, contacte sau mesaje din telefon: aplicația vede doar ce alegi tu să trimiți')}
          </YesNo>
          <PT>{copy('Colectarea GPS e limitată de programul publicat de firmă și de regulile de mai jos.')}</PT>
        </>
      ),
    },
    {
      icon: 'location-outline',
      title: copy('3 · Cum folosim GPS-ul'),
      body: (
        <>
          <PT>
            {copy('GPS-ul ajută la verificarea prezenței pentru pontaj. Locația singură nu hotărăște orele lucrate.')}
          </PT>
          <Bullet>{copy('Punctele GPS servesc la pontaj și ca dovadă a prezenței.')}</Bullet>
          <Bullet>
            {copy(
              'Arhiva GPS are o perioadă configurată de 30 de zile. Unele copii din sistem rămân mai mult, fiindcă ștergerea lor automată este încă oprită.',
            )}
          </Bullet>
          <Bullet>
            {copy(
              'Pontajele se păstrează separat de punctele GPS și nu au un termen unic de ștergere automată. Întreabă firma cât păstrează fiecare fel de document.',
            )}
          </Bullet>
          <Bullet>
            {copy(
              'În tura activă, în intervalul publicat de firmă, se pot înregistra puncte GPS între sosire și plecare.',
            )}
          </Bullet>
          <Bullet>
            {copy(
              'Opțiunea „Continui munca” merge doar într-o prelungire autorizată dinainte de firmă și confirmată de tine.',
            )}
          </Bullet>
          <PT>
            {copy(
              'La sosire sau când ceri să continui munca, aplicația poate verifica scurt prezența, direct pe telefon. Verificările care nu confirmă prezența nu se păstrează ca traseu.',
            )}
          </PT>
          <PT>
            {copy(
              'Când apeși „Am terminat”, înregistrarea GPS se oprește. Oprirea GPS-ului la sfârșitul intervalului autorizat nu închide pontajul și nu hotărăște orele lucrate.',
            )}
          </PT>
          <PT>{copy('Felurile de pontaj disponibile depind de regulile firmei. Le găsești la Pontaj.')}</PT>
        </>
      ),
    },
    {
      icon: 'lock-closed-outline',
      title: copy('4 · Securitatea datelor'),
      body: (
        <>
          <PT>{copy('Datele tale sunt protejate prin:')}</PT>
          <Bullet>{copy('Conexiune criptată între aplicație și server (HTTPS)')}</Bullet>
          <Bullet>{copy('Datele de pe telefon stau în spațiul privat al aplicației')}</Bullet>
          <Bullet>{copy('Acces doar pentru angajatorul tău autorizat')}</Bullet>
          <Bullet>{copy('Fiecare acces e înregistrat: se știe cine vede datele')}</Bullet>
          <PT>
            {copy(
              'Protecția datelor de pe telefon depinde și de securitatea lui: blocarea ecranului și actualizările de sistem.',
            )}
          </PT>
        </>
      ),
    },
    {
      icon: 'shield-outline',
      title: copy('5 · Drepturile tale (GDPR)'),
      body: (
        <>
          <PT>{copy('Conform Regulamentului General privind Protecția Datelor, ai dreptul la:')}</PT>
          <Bullet>{copy('Acces: să vezi toate datele colectate despre tine')}</Bullet>
          <Bullet>{copy('Rectificare: să ceri corectarea datelor greșite')}</Bullet>
          <Bullet>
            {copy(
              'Ștergere: cu excepția datelor pe care legea cere să fie păstrate (pontaj, salarizare), cât timp o cere',
            )}
          </Bullet>
          <Bullet>
            {copy('Portabilitate: datele într-un format electronic reutilizabil, acolo unde acest drept se aplică')}
          </Bullet>
          <Bullet>{copy('Opoziție: poți opri oricând urmărirea GPS')}</Bullet>
          <PT>{copy('Exportul complet nu este disponibil în aplicație. Firma îți dă o copie.')}</PT>
          <PT>
            {copy(
              'Pentru acces, corectare sau ștergere, vorbește cu firma. Din acest ecran nu se trimite nicio cerere.',
            )}
          </PT>
          <PrivacyLink />
        </>
      ),
    },
    {
      icon: 'people-outline',
      title: copy('6 · Responsabilități'),
      body: (
        <>
          <SubHdr>{copy('Angajatorul')}</SubHdr>
          <Bullet>{copy('Răspunde de respectarea legislației muncii')}</Bullet>
          <Bullet>{copy('Trebuie să informeze angajații despre folosirea aplicației')}</Bullet>
          <Bullet>{copy('Nu poate folosi datele pentru discriminare')}</Bullet>
          <SubHdr>{copy('Angajatul')}</SubHdr>
          <Bullet>{copy('Trebuie să folosească aplicația conform instrucțiunilor')}</Bullet>
          <Bullet>{copy('Nu trebuie să falsifice datele de pontaj')}</Bullet>
          <Bullet>{copy('Poate contesta înregistrările pe care le consideră greșite')}</Bullet>
        </>
      ),
    },
    {
      icon: 'trash-outline',
      title: copy('7 · Ștergerea contului'),
      body: (
        <PT>
          {copy(
            'Poți cere ștergerea contului și a datelor prin firmă, care se ocupă de cerere. Unele date se pot păstra dacă există o obligație legală sau alt temei aplicabil.',
          )}
        </PT>
      ),
    },
    {
      icon: 'mail-outline',
      title: copy('8 · Contact'),
      body: (
        <>
          <PT>
            {copy(
              'Pentru drepturile asupra datelor tale (acces, corectare, ștergere) vorbește cu firma: ea hotărăște ce se păstrează.',
            )}
          </PT>
          <PT>{copy('Pentru întrebări despre aplicație:')}</PT>
          <Bullet>{email}</Bullet>
          <Bullet>{copy('Telefon: {{phone}}', { phone: supportPhone() })}</Bullet>
          <PT>{copy('Răspundem în cel mult 48 de ore lucrătoare.')}</PT>
        </>
      ),
    },
  ];
}

/**
 * A plain paragraph. Children are typed as one string, so the compiler refuses nested elements or
 * text mixed with an expression; a value has to be put into the string first, as is done for the
 * telephone number. Like Bullet, YesNo and SubHdr, it never calls copy, so a new text must be
 * wrapped where it is written.
 */
function PT({ children }: { children: string }) {
  return <FontScaleText style={type.body}>{children}</FontScaleText>;
}

/**
 * A list item made of a drawn dot and its text in a row. The dot is a View rather than a
 * character, so the string stays free of list signs and a translation need not repeat them.
 */
function Bullet({ children }: { children: string }) {
  return (
    <View style={styles.item}>
      <View style={styles.dot} />
      <FontScaleText style={[type.body, layout.grow]}>{children}</FontScaleText>
    </View>
  );
}

/**
 * An item with a tick or a cross. Under "Nu colectăm" the sentences name the thing itself without
 * saying "not": the cross and the heading above carry the negation. Moving such an item elsewhere,
 * or flipping its flag, would therefore turn a promise not to collect something into a statement
 * that it is collected.
 */
function YesNo({ yes, children }: { yes: boolean; children: string }) {
  // Both colours come from the same tone, the tint for the disc and the base for the sign on it,
  // so the pair changes together.
  const { tint, base } = yes ? TONES.green : TONES.red;
  return (
    <View style={styles.item}>
      <View style={[styles.mark, { backgroundColor: tint }]}>
        <Icon name={yes ? 'checkmark' : 'close'} size={15} color={base} />
      </View>
      <FontScaleText style={[yes ? type.body : type.muted, layout.grow]}>{children}</FontScaleText>
    </View>
  );
}

/**
 * A heading inside a section body. The header role lets a screen reader announce it as a heading,
 * which matters because "Nu colectăm", "Angajatorul" and "Angajatul" give the items below them
 * their meaning. The capitals come from the style, so the string passed to copy keeps its normal
 * case.
 */
function SubHdr({ children }: { children: string }) {
  return (
    <FontScaleText accessibilityRole="header" style={[type.kicker, styles.capitals]}>
      {children}
    </FontScaleText>
  );
}

/**
 * Kept as a component of its own so that the store is read during drawing and the link can appear
 * or vanish while the terms stay open.
 */
function PrivacyLink() {
  // While hasYetToChoose holds, section 5 simply ends after its last paragraph, with no way from
  // here into the tabs. The hook runs before the early return, so it is called on every drawing,
  // as React requires.
  if (useAuthStore(hasYetToChoose)) return null;
  return (
    <TextLink
      accessibilityRole="link"
      iconAfter="arrow-forward"
      label={copy('Confidențialitate GPS')}
      onPress={() => openScreen('/(tabs)/privacy')}
      style={styles.wide}
    />
  );
}

/**
 * The rows set no vertical alignment, so dot and mark start at the top, beside the first line of a
 * long text. The dot's margin of 9 plus half its height of 6 puts its centre at 12, the same as
 * the centre of the 24-high mark. Each radius is half the side, 3 of 6 and 12 of 24, which makes
 * both round; a new size needs a new radius and, for the dot, a new margin.
 */
const styles = StyleSheet.create({
  wide: { alignSelf: 'stretch', justifyContent: 'space-between' },
  item: { flexDirection: 'row', gap: 10 },
  dot: { width: 6, height: 6, borderRadius: 3, marginTop: 9, backgroundColor: INK_SURFACES.textMuted },
  mark: { width: 24, height: 24, borderRadius: 12, alignItems: 'center', justifyContent: 'center' },
  capitals: { textTransform: 'uppercase', marginTop: 4 },
});
