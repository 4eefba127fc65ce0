/** The environment in which the app works. Some phones give back the empty text where nobody has chosen one. */
export function readEnvironment(): string {
  try {
    return localStorage.getItem('testEnv') || 'production';
  } catch {
    return 'production';
  }
}
