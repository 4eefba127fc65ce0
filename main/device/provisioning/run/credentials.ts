/**
 * A Wi-Fi name or password on its way to the machine, which turns it back into the same bytes. Blanks and
 * ";" separate the fields of its commands, and percent-encoding leaves neither.
 */
export const encodeCredential = encodeURIComponent;
