/** Which time and which rules of radio hold where the phone is. */
export function timeZoneName(): string {
  return new Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC';
}

export function regionCode(): string {
  try {
    return new Intl.Locale(navigator.language).region || 'US';
  } catch {
    return 'US';
  }
}
