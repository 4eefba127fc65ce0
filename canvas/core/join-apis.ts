import type { CanvasContext } from './canvas-context';

/** Adds members to the canvas object that hosts and extensions hold. Each folder has its own in an `…-api.ts`. */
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

/** Accepts anything, unless two of the objects have a member of the same name: then it names the member. */
type Unique<Members extends readonly unknown[]> = [UsedTwice<Members>] extends [never]
  ? unknown
  : { usedTwice: UsedTwice<Members> };

export type JoinedApi<Parts extends readonly ApiPart[]> = Joined<Apis<Parts>>;

/** The list as it is. It doesn't compile when a name is used twice. */
export function apiParts<const Parts extends readonly ApiPart[]>(parts: Parts & Unique<Apis<Parts>>): Parts {
  return parts;
}

/** Getters stay getters: copied as values, they would freeze. */
export function joinApis(target: object, parts: readonly ApiPart[], context: CanvasContext): void {
  for (const part of parts) Object.defineProperties(target, Object.getOwnPropertyDescriptors(part(context)));
}

/** One table of all. It doesn't compile when a name is used twice. */
export function joinTables<const Tables extends readonly object[]>(
  tables: Tables & Unique<Tables>,
): Joined<Tables> {
  return Object.assign({}, ...tables);
}
