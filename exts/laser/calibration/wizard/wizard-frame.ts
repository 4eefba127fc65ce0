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

/** On the test bench, the user needn't wait for the machine. */
export function isTestMode(): boolean {
  return localStorage.getItem('testMode') === 'true';
}
