import { readdirSync, readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { parse } from '@babel/parser';
import { dictionaries, featureTexts } from './texts';

/** Shown in Romanian to everybody: they speak of a manual attendance that has no English yet. */
const WITHOUT_ENGLISH = new Set([
  'Acțiune în așteptare',
  'Cere ajutor pentru pontaj',
  'Cere verificare',
  'Pontaj manual',
  'Pontaj manual indisponibil',
  'Nu putem confirma acum accesul la pontajul manual pe acest iPhone. Reîncearcă după actualizarea datelor sau cere ajutor responsabilului.',
  'Pontaj neconfirmat',
  'Pontaj salvat pe telefon',
  'Pontaj salvat pentru verificare',
  'Pontajul fără GPS a fost salvat local și necesită verificarea responsabilului.',
  'Poți verifica în istoric confirmarea de la server.',
  'Starea înregistrării nu este confirmată. Verifică istoricul înainte de a încerca din nou.',
  'Verifică istoricul înainte de a încerca din nou.',
  'Telefonul a preluat acțiunea, dar pontajul așteaptă înregistrarea locală. Orele vor apărea după înregistrare.',
  'Telefonul verifică dacă acțiunea a fost preluată. Pontajul nu este încă confirmat. Verifică istoricul înainte de a încerca din nou.',
  'Verificăm notele din versiunea veche…',
  'Note vechi păstrate pe telefon',
  'Notele din versiunea veche sunt încă pe telefon. Nu le putem afișa până nu confirmăm cui aparțin.',
  'Nu putem verifica notele vechi',
  'Reîncearcă verificarea notelor vechi',
  'Nicio notă verificată pentru acest cont',
  'Antrenarea modelului necesită o autorizare separată. Pontajul și recunoașterea activității în program rămân disponibile.',
  'Datele de antrenare existente sunt păstrate local; nu se înregistrează și nu se trimit date noi fără autorizarea separată.',
  'Loc de muncă al firmei',
  'Loc de muncă atribuit',
  'Locuri de muncă disponibile',
  'Lucrător',
  'Deschide detaliile',
  'Intră din nou în cont',
  'Alege perioada. Responsabilul îți răspunde aici.',
  'Intră în cont',
]);

const SOURCE = join(__dirname, '..');
/** The names under which screens and services call the lookup. */
const LOOKUPS = new Set(['copy', 'mobile']);
const CEDILLA = /[şţŞŢ]/;

interface SyntaxNode {
  type: string;
  [field: string]: unknown;
}

interface FoundText {
  text: string;
  place: string;
}

const isNode = (value: unknown): value is SyntaxNode =>
  typeof value === 'object' && value !== null && typeof (value as SyntaxNode).type === 'string';

const childrenOf = (node: SyntaxNode): SyntaxNode[] => Object.values(node).flat().filter(isNode);

const descendantsOf = (node: SyntaxNode): SyntaxNode[] => [node, ...childrenOf(node).flatMap(descendantsOf)];

const nameOf = (node: unknown) => (isNode(node) ? ((node.name ?? node.value) as string | undefined) : undefined);

/** What the variables of a file start as, by their names. */
type Variables = ReadonlyMap<string, SyntaxNode>;

function variablesOf(program: SyntaxNode): Variables {
  const declarations = descendantsOf(program).filter(({ type, init }) => type === 'VariableDeclarator' && isNode(init));
  return new Map(declarations.map(({ id, init }) => [nameOf(id) ?? '', init as SyntaxNode]));
}

/** The texts that an expression can be, as far as they are written in its file: also by a variable or a table. */
function literalsOf(expression: unknown, variables: Variables): SyntaxNode[] {
  if (!isNode(expression)) return [];
  const all = (...parts: unknown[]) => parts.flatMap((part) => literalsOf(part, variables));
  switch (expression.type) {
    case 'StringLiteral':
    case 'JSXText':
      return [expression];
    case 'TemplateLiteral':
      return (expression.expressions as unknown[]).length === 0 ? [expression] : [];
    case 'ConditionalExpression':
      return all(expression.consequent, expression.alternate);
    case 'LogicalExpression':
      return all(expression.left, expression.right);
    case 'JSXExpressionContainer':
    case 'TSAsExpression':
    case 'TSSatisfiesExpression':
    case 'TSNonNullExpression':
      return all(expression.expression);
    case 'Identifier': {
      const others = new Map(variables);
      others.delete(expression.name as string);
      return literalsOf(variables.get(expression.name as string), others);
    }
    case 'MemberExpression':
      return entriesOf(expression, variables).flatMap((entry) => literalsOf(entry.value, new Map()));
    default:
      return [];
  }
}

/** Of `TABLE[key]` all entries, of `TABLE[key].title` those named "title". */
function entriesOf({ object, property, computed }: SyntaxNode, variables: Variables): SyntaxNode[] {
  let table = object;
  while (isNode(table) && table.type === 'MemberExpression') table = table.object;
  const written = variables.get(nameOf(table) ?? '');
  const entries = written ? descendantsOf(written).filter(({ type }) => type === 'ObjectProperty') : [];
  return computed ? entries : entries.filter(({ key }) => nameOf(key) === nameOf(property));
}

function textOf(literal: SyntaxNode): string {
  if (literal.type !== 'TemplateLiteral') return literal.value as string;
  const [only] = literal.quasis as { value: { cooked: string } }[];
  return only!.value.cooked;
}

/** What a node hands to the lookup. */
function lookedUpBy(node: SyntaxNode, variables: Variables): { literal: SyntaxNode; text: string }[] {
  if (node.type === 'CallExpression') {
    const callee = node.callee as { name?: string; property?: { name?: string } };
    if (!LOOKUPS.has(callee.name ?? callee.property?.name ?? '')) return [];
    return literalsOf((node.arguments as unknown[])[0], variables).map((literal) => ({
      literal,
      text: textOf(literal),
    }));
  }
  if (node.type === 'JSXElement') {
    const { name } = node.openingElement as { name: { name?: string } };
    const children = node.children as SyntaxNode[];
    if (name.name !== 'CopyText' || children.length !== 1) return [];
    return literalsOf(children[0], variables)
      .map((literal) => ({ literal, text: textOf(literal).trim().replace(/\s+/g, ' ') }))
      .filter(({ text }) => text !== '');
  }
  return [];
}

const lookedUp: FoundText[] = [];
const withCedilla: FoundText[] = [];

function collect(file: string, program: SyntaxNode): void {
  const placeOf = (literal: SyntaxNode) =>
    `${relative(SOURCE, file)}:${(literal.loc as { start: { line: number } }).start.line}`;
  const variables = variablesOf(program);
  for (const node of descendantsOf(program)) {
    for (const { literal, text } of lookedUpBy(node, variables)) lookedUp.push({ text, place: placeOf(literal) });
    if (node.type === 'StringLiteral' && CEDILLA.test(textOf(node))) {
      withCedilla.push({ text: textOf(node), place: placeOf(node) });
    }
  }
}

beforeAll(() => {
  for (const entry of readdirSync(SOURCE, { recursive: true, encoding: 'utf8' })) {
    if (!/\.tsx?$/.test(entry) || /\.test\.tsx?$/.test(entry)) continue;
    const file = join(SOURCE, entry);
    const plugins = ['typescript' as const, ...(entry.endsWith('x') ? ['jsx' as const] : [])];
    const { program } = parse(readFileSync(file, 'utf8'), { sourceType: 'module', plugins });
    collect(file, program as unknown as SyntaxNode);
  }
});

const report = (texts: readonly FoundText[]) => texts.map(({ text, place }) => `${place} ${text}`);

test('every text that is looked up has its English', () => {
  expect(lookedUp.length).toBeGreaterThan(0);
  expect(
    report(lookedUp.filter(({ text }) => text && !dictionaries.en.has(text) && !WITHOUT_ENGLISH.has(text))),
  ).toEqual([]);
});

test('Romanian is written with commas below its letters, never with cedillas', () => {
  const entries = [...dictionaries.ro, ...dictionaries.en].flat();
  expect(entries.filter((text) => CEDILLA.test(text))).toEqual([]);
  expect(report(withCedilla)).toEqual([]);
});

test('both languages of a text hold the same placeholders', () => {
  const placeholdersOf = (text: string) => (text.match(/\{\{[a-z]+\}\}/g) ?? []).sort().join();
  const unequal = [...dictionaries.ro, ...dictionaries.en].filter(
    ([text, shown]) => placeholdersOf(text) !== placeholdersOf(shown),
  );
  expect(unequal).toEqual([]);
});

test('a text that stands in several tables reads alike in all of them', () => {
  const disagreeing = Object.entries(featureTexts).flatMap(([table, texts]) =>
    Object.entries(texts)
      .filter(([text, english]) => dictionaries.en.get(text) !== english)
      .map(([text]) => `${table}: ${text}`),
  );
  expect(disagreeing).toEqual([]);
});
