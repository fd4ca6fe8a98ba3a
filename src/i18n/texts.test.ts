/*
 * Reads the application's source as syntax trees and checks that the texts it shows have an
 * English entry, along with some rules for the dictionaries themselves. `beforeAll` parses the
 * files, gathers the text constants of all of them and only then sends each file through
 * `collect`. That fills two shared lists, `shown` and `withCedilla`, which the tests merely read.
 * Texts are found by two routes, as the argument of a lookup and by the way they are written; both
 * rely on `literalsOf`, which needs `constants` to be set for the file at hand.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parse } from '@babel/parser';
import { dictionaries } from './texts';
import * as featureTexts from './texts/tables';

/** Shown in Romanian to everybody: they speak of a manual attendance that has no English yet. */
const WITHOUT_ENGLISH = new Set([
  'Pontaj manual indisponibil',
  'Nu putem confirma acum accesul la pontajul manual pe acest iPhone. Reîncearcă după actualizarea datelor sau cere ajutor responsabilului.',
  'Pontaj salvat pe telefon',
  'Poți verifica în istoric confirmarea de la server.',
  'Verificăm notele din versiunea veche…',
  'Note vechi păstrate pe telefon',
  'Notele din versiunea veche sunt încă pe telefon. Nu le putem afișa până nu confirmăm cui aparțin.',
  'Nu putem verifica notele vechi',
  'Reîncearcă verificarea notelor vechi',
  'Nicio notă verificată pentru acest cont',
  'Antrenarea modelului necesită o autorizare separată. Pontajul și recunoașterea activității în program rămân disponibile.',
  'Datele de antrenare existente sunt păstrate local; nu se înregistrează și nu se trimit date noi fără autorizarea separată.',
  'Lucrător',
  'Deschide detaliile',
  'Intră din nou în cont',
  'Alege perioada. Responsabilul îți răspunde aici.',
  'Intră în cont',
  'Reîncercări: ',
]);

/**
 * A key of the terms table. It must match that table letter for letter, or the test on the product
 * name compares with undefined.
 */
const WHAT_IT_IS = 'Orvanta este o aplicație de pontaj automat pentru firmele din România. Ea îți oferă:';

/**
 * The parent of the i18n folder. Places are relative to it, as are the prefixes in
 * `ALWAYS_ROMANIAN`.
 */
const SOURCE = join(__dirname, '..');

/** Romanian in every language: words for support, documents, notices that show as they are, steps through a phone. */
const ALWAYS_ROMANIAN = [
  'i18n/',
  'components/pontaj/dutyPrompt.ts',
  'screens/debug/',
  'screens/qa/',
  'screens/session/noticeTexts.ts',
  'services/activity/',
  'services/diagnostics/truth/authorityResolution.ts',
  'services/notifications/attendanceDutyReminders/',
  'services/autoTracking/batteryOptimizationService/oemInstructions.ts',
  'services/materials/amountWords.ts',
  'services/foundation/buildInfo.ts',
  'services/attendanceMode/pontajModeService/geofenceNotices.ts',
  'services/autoTracking/scheduleAlarms.ts',
  'services/hours/suspectDays.ts',
  'services/hours/unused/',
  'services/qa/scenarios/supportSurface.ts',
  'services/qa/unused/',
  'services/recovery/backup/',
  'services/safety/fallDetection/notices.ts',
  'services/safety/unused/',
  'services/sessionAuthority/startupIntegrityScannerService/findings.ts',
  'services/sessionAuthority/stateRecoveryService/estimates.ts',
  'utils/trackingHealthTriage.ts',
];

/** What others say, to be recognised. */
const ONLY_COMPARED = new Set([
  'fără acces',
  'prea multe încercări',
  'ești deja pontat aici',
  'aveți deja un check-in activ la alt proiect',
]);

/** The names under which screens and services call the lookup. */
const LOOKUPS = new Set(['copy', 'mobile']);
const ROMANIAN = /[ăâîșț]/i;
/**
 * These letters look almost like the ones with a comma below but are different characters, so a
 * key written with them would miss its dictionary entry.
 */
const CEDILLA = /[şţ]/i;
/** Words for a person, in contrast to the code of a state or the name of an icon. */
const WORDS = /^\p{Lu}.*\p{Ll}|\s/u;

interface SyntaxNode {
  type: string;
  [field: string]: unknown;
}

interface FoundText {
  text: string;
  place: string;
}

/**
 * Every syntax node carries a `type` in text form; positions and other details have none and drop
 * out here.
 */
const isNode = (value: unknown): value is SyntaxNode =>
  typeof value === 'object' && value !== null && typeof (value as SyntaxNode).type === 'string';

/**
 * One level of `flat` is enough to reach both single children and lists of them; holes in a list
 * are null and are filtered out.
 */
const childrenOf = (node: SyntaxNode): SyntaxNode[] => Object.values(node).flat().filter(isNode);

const descendantsOf = (node: SyntaxNode): SyntaxNode[] => [node, ...childrenOf(node).flatMap(descendantsOf)];

/**
 * An identifier has a `name`, a quoted key a `value`, so `label` and 'label' count as the same
 * field. A destructuring pattern has neither and gives undefined.
 */
const nameOf = (node: unknown) => (isNode(node) ? ((node.name ?? node.value) as string | undefined) : undefined);

/** The text that is written there; none where it is put together from pieces. */
function textOf(node: SyntaxNode): string | null {
  if (node.type === 'StringLiteral') return node.value as string;
  // Line breaks and indentation in markup shrink to single spaces, so that the text can equal its
  // one-line key.
  if (node.type === 'JSXText') return (node.value as string).trim().replace(/\s+/g, ' ');
  // A template without `${}` has a single piece. With one insertion it has two, `more` is set and
  // the result is null.
  const [only, more] = node.type === 'TemplateLiteral' ? (node.quasis as { value: { cooked: string } }[]) : [];
  return only && !more ? only.value.cooked : null;
}

const CONSTANT = /^[A-Z_]+$/;
/** By its name, the text that a constant holds: that of all files, or of the file that is being read. */
let constants: ReadonlyMap<string, SyntaxNode> = new Map();

const textConstantsIn = (nodes: readonly SyntaxNode[]) =>
  nodes.flatMap(({ type, id, init }) => {
    const name = type === 'VariableDeclarator' ? (nameOf(id) ?? '') : '';
    // Only names in capitals and underscores count, and only if the value itself is a non-empty
    // text, not an expression that yields one.
    return CONSTANT.test(name) && isNode(init) && textOf(init) ? [[name, init] as const] : [];
  });

/** The texts that an expression can be, as far as they are written in it or in a constant. */
function literalsOf(expression: unknown): SyntaxNode[] {
  if (!isNode(expression)) return [];
  switch (expression.type) {
    case 'Identifier': {
      const text = constants.get(nameOf(expression)!);
      // The copy takes the position of the use, because the constant may be declared in another
      // file and `collect` joins the line to the file it is reading.
      return text ? [{ ...text, loc: expression.loc }] : [];
    }
    case 'ConditionalExpression':
      // Either branch may be shown, so both need an entry; a nested condition is followed by the
      // same recursion.
      return [expression.consequent, expression.alternate].flatMap(literalsOf);
    case 'LogicalExpression':
      return [expression.left, expression.right].flatMap(literalsOf);
    case 'JSXExpressionContainer':
    case 'TSAsExpression':
      return literalsOf(expression.expression);
    default:
      return textOf(expression) === null ? [] : [expression];
  }
}

/** What a node hands to the lookup itself. */
function lookedUpBy(node: SyntaxNode, ownFunctions: ReadonlySet<string | undefined>): SyntaxNode[] {
  if (node.type === 'CallExpression') {
    const callee = node.callee as { name?: string; property?: { name?: string } };
    // Covers a plain `copy(...)` as well as a call through an object, `texts.copy(...)`.
    const name = callee.name ?? callee.property?.name ?? '';
    // A file that declares a variable of that name calls its own function, not the lookup. `const
    // { copy } = ...` does not count as such, since its pattern has no name. The text is the first
    // argument; parameters follow it.
    return LOOKUPS.has(name) && !ownFunctions.has(name) ? literalsOf((node.arguments as unknown[])[0]) : [];
  }
  if (node.type === 'JSXElement') {
    const { name } = node.openingElement as { name: { name?: string } };
    const children = node.children as SyntaxNode[];
    // With several children the text is put together from pieces, and no single literal would be
    // the key.
    return name.name === 'CopyText' && children.length === 1 ? literalsOf(children[0]) : [];
  }
  return [];
}

/**
 * Most texts are looked up far from where they are written. They are known by their letters; and beside a text with
 * Romanian letters, in the same record or in a field of the same name, stand others that happen to have none.
 */
function textsWrittenIn(nodes: readonly SyntaxNode[]): SyntaxNode[] {
  const isRomanian = (node: SyntaxNode) => ROMANIAN.test(textOf(node) ?? '');
  const isFieldOfText = ({ value }: SyntaxNode) => literalsOf(value).some(isRomanian);
  const fields = nodes.filter(({ type }) => type === 'ObjectProperty');
  // Names of fields that hold Romanian somewhere in this file. Given { label: 'Șef' } and { label:
  // 'Manager' }, the first makes `label` such a name and so brings in "Manager" from the second.
  const names = new Set(fields.filter(isFieldOfText).map(({ key }) => nameOf(key)));
  // Records with at least one Romanian field; their other fields are candidates too, whatever they
  // are called.
  const records = nodes
    .filter(({ type }) => type === 'ObjectExpression')
    .map(({ properties }) => properties as SyntaxNode[])
    .filter((record) => record.some(isFieldOfText));
  const neighbours = [...records.flat(), ...fields.filter(({ key }) => names.has(nameOf(key)))];
  // Neighbours must also pass `WORDS`: "Manager" and "pe loc" do, while 'ACTIVE' and
  // 'check-circle' are left out. Texts with Romanian letters need no such test.
  return [
    ...nodes.filter(isRomanian),
    ...neighbours.flatMap(({ value }) => literalsOf(value)).filter((node) => WORDS.test(textOf(node)!)),
  ];
}

const shown: FoundText[] = [];
const withCedilla: FoundText[] = [];

function collect(file: string, nodes: readonly SyntaxNode[]): void {
  const found = (node: SyntaxNode): FoundText => ({
    text: textOf(node)!,
    place: `${file}:${(node.loc as { start: { line: number } }).start.line}`,
  });
  // Stands before the early return, so that the files that remain Romanian are checked for
  // cedillas as well.
  withCedilla.push(...nodes.filter((node) => CEDILLA.test(textOf(node) ?? '')).map(found));
  if (ALWAYS_ROMANIAN.some((place) => file.startsWith(place))) return;
  const ownFunctions = new Set(nodes.filter(({ type }) => type === 'VariableDeclarator').map(({ id }) => nameOf(id)));
  // A set of nodes, not of texts: a literal reached by both routes is listed once, while equal
  // texts at two places keep both places.
  const texts = new Set([...nodes.flatMap((node) => lookedUpBy(node, ownFunctions)), ...textsWrittenIn(nodes)]);
  shown.push(...[...texts].map(found));
}

beforeAll(() => {
  // Two passes are needed, because a file may use a constant from one that is read later.
  const files = new Map<string, SyntaxNode[]>();
  for (const file of readdirSync(SOURCE, { recursive: true, encoding: 'utf8' })) {
    // Tests and their supporting files hold sample texts that no dictionary has to know.
    if (!/\.tsx?$/.test(file) || /\.(test|cases|scenario)\.|\btesting\b/.test(file)) continue;
    // Markup is enabled for .tsx alone, since in a .ts file a cast such as `<T>value` would be
    // read as a tag.
    const plugins = ['typescript' as const, ...(file.endsWith('x') ? ['jsx' as const] : [])];
    const { program } = parse(readFileSync(join(SOURCE, file), 'utf8'), { sourceType: 'module', plugins });
    files.set(file, descendantsOf(program as unknown as SyntaxNode));
  }
  const ofAllFiles = textConstantsIn([...files.values()].flat());
  for (const [file, nodes] of files) {
    // Later entries win in a `Map`, so a file's own constant goes before one of the same name
    // elsewhere.
    constants = new Map([...ofAllFiles, ...textConstantsIn(nodes)]);
    collect(file, nodes);
  }
});

const report = (texts: readonly FoundText[]) => texts.map(({ text, place }) => `${place} ${text}`);

test('every text for workers has its English', () => {
  // Were the search to find nothing, the list of missing texts would be empty too and the test
  // would pass without having checked anything.
  expect(shown.length).toBeGreaterThan(0);
  const isMissing = ({ text }: FoundText) =>
    text && !dictionaries.en.has(text) && !WITHOUT_ENGLISH.has(text) && !ONLY_COMPARED.has(text);
  // Comparing with an empty list makes a failure print each missing text with its file and line.
  expect(report(shown.filter(isMissing))).toEqual([]);
});

test('Romanian is written with commas below its letters, never with cedillas', () => {
  // Flattened pairs, so keys are checked as well as their translations.
  const entries = [...dictionaries.ro, ...dictionaries.en].flat();
  expect(entries.filter((text) => CEDILLA.test(text))).toEqual([]);
  expect(report(withCedilla)).toEqual([]);
});

test('both languages of a text hold the same placeholders', () => {
  // Sorted, because word order may differ between languages: "{{name}} {{count}}" and "{{count}}
  // {{name}}" both give "{{count}},{{name}}". Repeated placeholders count as often as they occur.
  const placeholdersOf = (text: string) => (text.match(/\{\{[a-z]+\}\}/g) ?? []).sort().join();
  const unequal = [...dictionaries.ro, ...dictionaries.en].filter(
    ([text, shown]) => placeholdersOf(text) !== placeholdersOf(shown),
  );
  expect(unequal).toEqual([]);
});

test('in English only the terms call automatic attendance by the name of the product', () => {
  const named = [...dictionaries.en].filter(([, english]) => english.includes('Orvanta'));
  // The whole list is compared, so a second English text with the name fails, and so does its loss
  // from the terms.
  expect(named.map(([, english]) => english)).toEqual([featureTexts.termsTexts[WHAT_IT_IS]]);
});

test('a text that stands in several tables reads alike in all of them', () => {
  const disagreeing = Object.entries(featureTexts).flatMap(([table, texts]) =>
    Object.entries(texts)
      .filter(([text, english]) => dictionaries.en.get(text) !== english)
      .map(([text]) => `${table}: ${text}`),
  );
  expect(disagreeing).toEqual([]);
});
