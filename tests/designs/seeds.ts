/** The seeds that "npm run designs" asks for, or always the same few. */
export function seeds(usual: number): number[] {
  const { DESIGNS = usual, FIRST_DESIGN = 1 } = process.env;
  return Array.from({ length: Number(DESIGNS) }, (_, at) => Number(FIRST_DESIGN) + at);
}
