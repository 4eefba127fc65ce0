/** Texts are message keys. */
export interface WizardButton {
  text: string;
  isPrimary?: boolean;
  isLoading?: boolean;
  isDisabled?: boolean;
  testid?: string;
  press(click: MouseEvent): unknown;
}

export interface WizardSteps {
  titles: readonly string[];
  active: number;
}

/** The test bench passes over what a user has to wait for. */
export function isTestMode(): boolean {
  return localStorage.getItem('testMode') === 'true';
}
