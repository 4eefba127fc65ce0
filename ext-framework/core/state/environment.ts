/** The environment in which the app runs. Some phones return an empty text if none was chosen. */
export function readEnvironment(): string {
  try {
    return localStorage.getItem('testEnv') || 'production';
  } catch {
    return 'production';
  }
}
