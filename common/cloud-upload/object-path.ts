function decodeOnce(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Percent-encodes all but the unreserved characters, as signed addresses need it. */
export function encodeStrictly(text: string): string {
  return encodeURIComponent(text).replace(
    /[!'()*]/g,
    (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`,
  );
}

/** An object's name as its store knows it, and as part of an address. Callers may pass encoded paths. */
export function encodeKey(path: string): { encode: string; decode: string } {
  const decode = decodeOnce(path);
  const segments = decode.split('/').map((segment) => encodeURIComponent(decodeOnce(segment)));
  return { encode: segments.join('/'), decode };
}
