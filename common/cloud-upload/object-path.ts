function decodeOnce(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Encodes everything except the unreserved characters, as required for signed addresses. */
export function encodeStrictly(text: string): string {
  return encodeURIComponent(text).replace(
    /[!'()*]/g,
    (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`,
  );
}

/** An object's name as the store knows it, and encoded for an address. The path may already be encoded. */
export function encodeKey(path: string): { encode: string; decode: string } {
  const decode = decodeOnce(path);
  const segments = decode.split('/').map((segment) => encodeURIComponent(decodeOnce(segment)));
  return { encode: segments.join('/'), decode };
}
