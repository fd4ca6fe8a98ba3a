/*
 * Declares the functions of the backend and checks values against their Convex validators.
 * `query`, `mutation` and `action` add the kind to a definition, and the kind settles which
 * context `run` gets and what it may answer. The checks call one another down through nested
 * values and give the first problem as a text with its path, or null when all holds. A bad value
 * is reported, not thrown, so the caller chooses the error.
 */
import {
  ConvexError,
  type GenericValidator,
  type ObjectType,
  type PropertyValidators,
  type Value,
} from 'convex/values';
import type { Storage } from './storage';
import type { Reader, Writer } from './store';

export interface Page<T> {
  page: T[];
  isDone: boolean;
  continueCursor: string;
}

export interface PageRequest {
  numItems: number;
  cursor: string | null;
}

/**
 * Holds a `Reader`, so a query cannot write by its type.
 */
export interface QueryContext {
  db: Reader;
  now: number;
  /** Newest first. A watched page keeps its end when rows are added, so that no row falls between two pages. */
  paginate<T>(rows: readonly T[], keyOf: (row: T) => PageKey, request: PageRequest): Page<T>;
}

/**
 * The id tells apart rows that share a time.
 */
export type PageKey = readonly [time: number, id: string];

export interface MutationContext {
  db: Writer;
  now: number;
}

/**
 * There is no `db` here: an action reaches the data through `transact`, and may wait for other
 * work between two calls.
 */
export interface ActionContext {
  now: number;
  transact<T>(run: (db: Writer) => T): T;
}

/** Only a function itself is given the storage: the rules that it calls need none. */
type WithStorage<Context> = Context & { storage: Storage };

/**
 * The one table that ties a kind to its context and result; the types below look both up here.
 */
interface Kinds {
  query: { context: WithStorage<QueryContext>; result: unknown };
  mutation: { context: WithStorage<MutationContext>; result: unknown };
  action: { context: WithStorage<ActionContext>; result: Promise<unknown> };
}

/**
 * `args: never` lets functions with different arguments share this type. The price is that a
 * caller must cast the arguments, so they should be checked against `args` first.
 */
export interface FunctionOf<K extends keyof Kinds> {
  kind: K;
  args: PropertyValidators;
  run(context: Kinds[K]['context'], args: never): Kinds[K]['result'];
}

/**
 * A union of the three forms, not one form with mixed contexts, so that testing `kind` also
 * settles the type of `run`.
 */
export type BackendFunction = { [K in keyof Kinds]: FunctionOf<K> }[keyof Kinds];

/**
 * Takes the kind in a first call so that the argument types can be inferred in the second: `{ id:
 * v.string() }` gives `run` an `args.id` of type string.
 */
function definer<K extends keyof Kinds>(kind: K) {
  return <A extends PropertyValidators>(definition: {
    args: A;
    run(context: Kinds[K]['context'], args: ObjectType<A>): Kinds[K]['result'];
  }): FunctionOf<K> => ({ kind, ...definition });
}

export const query = definer('query');
export const mutation = definer('mutation');
export const action = definer('action');

/** An error that the application tells apart by its code. */
export function refusal(code: string, message: string, data: Record<string, Value> = {}): Error {
  // `data` is spread last, so a `code` or `message` in it would replace the ones given.
  return new ConvexError({ code, message, ...data });
}

/** What is wrong with a value, or null. Fields that nobody declared are refused, as the real deployment does. */
export function problemWith(validator: GenericValidator, value: unknown, path: string): string | null {
  const expected = (what: string, holds: boolean) => (holds ? null : `${path} must be ${what}`);
  switch (validator.kind) {
    case 'any':
      return null;
    case 'null':
      return expected('null', value === null);
    case 'string':
      return expected('a text', typeof value === 'string');
    case 'float64':
      // NaN and the infinities are numbers by this test and pass.
      return expected('a number', typeof value === 'number');
    case 'boolean':
      return expected('true or false', typeof value === 'boolean');
    case 'literal':
      return expected(JSON.stringify(validator.value), value === validator.value);
    case 'union':
      // One fitting member is enough. The members' own problems are dropped, as nothing tells
      // which form was meant.
      return expected(
        'one of the declared forms',
        validator.members.some((member: GenericValidator) => problemWith(member, value, path) === null),
      );
    case 'array':
      if (!Array.isArray(value)) return `${path} must be a list`;
      // The index joins the path, so a wrong third element of `args.ids` is reported at
      // `args.ids[2]`.
      return firstProblem(value.map((element, index) => [validator.element, element, `${path}[${index}]`]));
    case 'record':
      if (!isRecord(value)) return `${path} must be a record`;
      return firstProblem(Object.entries(value).map(([key, member]) => [validator.value, member, `${path}.${key}`]));
    case 'object':
      return problemWithFields(validator.fields, value, path);
    // Thrown and not returned, because the fault lies in the declaration and not in the value.
    default:
      throw new Error(`No argument of this backend is declared as ${validator.kind}`);
  }
}

export function problemWithFields(fields: PropertyValidators, value: unknown, path: string): string | null {
  if (!isRecord(value)) return `${path} must be a record`;
  // Undeclared fields are looked for first, so they are reported before a missing or wrong one.
  const extra = Object.keys(value).find((name) => !(name in fields));
  if (extra) return `${path} has the extra field \`${extra}\``;
  for (const [name, field] of Object.entries(fields)) {
    // A field set to undefined counts as absent: it passes if optional and is reported as lacking
    // if required.
    if (value[name] !== undefined) {
      const problem = problemWith(field, value[name], `${path}.${name}`);
      if (problem) return problem;
    } else if (field.isOptional === 'required') {
      return `${path} lacks the field \`${name}\``;
    }
  }
  return null;
}

/**
 * Stops at the first problem, in the order of the list, and gives null for an empty one.
 */
function firstProblem(checks: [GenericValidator, unknown, string][]): string | null {
  for (const [validator, value, path] of checks) {
    const problem = problemWith(validator, value, path);
    if (problem) return problem;
  }
  return null;
}

/**
 * `typeof` says 'object' for null and for lists too, so both are ruled out by hand.
 */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
