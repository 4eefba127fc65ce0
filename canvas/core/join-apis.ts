import type { CanvasContext } from './canvas-context';

/** Members of the canvas object for hosts and extensions. Each folder has its own in a file `…-api.ts`. */
export type ApiPart = (context: CanvasContext) => object;

type Apis<Parts extends readonly ApiPart[]> = { [At in keyof Parts]: ReturnType<Parts[At]> };

type Joined<Members extends readonly unknown[]> = Members extends readonly [infer First, ...infer Rest]
  ? First & Joined<Rest>
  : unknown;

type UsedTwice<Members extends readonly unknown[], Seen = never> = Members extends readonly [
  infer First,
  ...infer Rest,
]
  ? (keyof First & Seen) | UsedTwice<Rest, Seen | keyof First>
  : never;

/** Accepts anything, unless two of the objects have a member with the same name. Then the type error names it. */
type Unique<Members extends readonly unknown[]> = [UsedTwice<Members>] extends [never]
  ? unknown
  : { usedTwice: UsedTwice<Members> };

export type JoinedApi<Parts extends readonly ApiPart[]> = Joined<Apis<Parts>>;

/** Returns the list unchanged. Doesn't compile if a name is used twice. */
export function apiParts<const Parts extends readonly ApiPart[]>(parts: Parts & Unique<Apis<Parts>>): Parts {
  return parts;
}

/** Copies getters as getters. Copied as values, they would never change. */
export function joinApis(target: object, parts: readonly ApiPart[], context: CanvasContext): void {
  for (const part of parts) Object.defineProperties(target, Object.getOwnPropertyDescriptors(part(context)));
}

/** Joins tables to one. Doesn't compile if a name is used twice. */
export function joinTables<const Tables extends readonly object[]>(
  tables: Tables & Unique<Tables>,
): Joined<Tables> {
  return Object.assign({}, ...tables);
}
