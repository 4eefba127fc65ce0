/** The time zone and region of the phone. Machines need the region for the radio rules. */
export function timeZoneName(): string {
  return new Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC';
}

export function regionCode(): string {
  try {
    const { region = '' } = new Intl.Locale(navigator.language);
    // Some phones have a numeric region, such as "es-419" for Latin America. The machine has no radio rules for it.
    return /^[A-Z]{2}$/.test(region) ? region : 'US';
  } catch {
    return 'US';
  }
}
