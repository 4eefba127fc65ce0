/** The parsed text, or the fallback when it is no JSON. */
export function parseJsonOr<T>(text: string, fallback: T): T {
  try {
    return JSON.parse(text);
  } catch (error) {
    console.debug('[JSON.parse]', text, error);
    return fallback;
  }
}
