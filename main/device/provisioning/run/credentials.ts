/**
 * Encodes a Wi-Fi name or password for the machine, which decodes it. Blanks and ";" separate the fields of its commands,
 * and don't occur in encoded text.
 */
export const encodeCredential = encodeURIComponent;
