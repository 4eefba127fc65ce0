/** Which time and which rules of radio hold where the phone is. */
export function timeZoneName(): string {
  return new Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC';
}

export function regionCode(): string {
  try {
    const { region = '' } = new Intl.Locale(navigator.language);
    // Phones also have the Spanish of all Latin America, "es-419": a machine can't look up the rules of a number.
    return /^[A-Z]{2}$/.test(region) ? region : 'US';
  } catch {
    return 'US';
  }
}
