/** Holds the name of a scenario that replaces the machine's answers, so that developers can try out each outcome. */
export const MOCK_TOKEN_AUTH_SCENARIO_STORAGE_KEY = 'MOCK_TOKEN_AUTH_SCENARIO';

interface MockAnswer {
  code: number;
  message?: string;
  data: { authState: string; token?: string; sessionToken?: string };
}

const admitted = (data: { token?: string } = {}): MockAnswer => ({
  code: 0,
  data: { authState: 'TOKEN_AUTHORIZED', sessionToken: 'mock-session-token', ...data },
});

const refused = (code: number, message: string, authState = 'DENIED', token?: string): MockAnswer => ({
  code,
  message,
  data: { authState, token },
});

const needsButton = refused(406, 'need button confirm', 'WAITING_BUTTON_CONFIRM');
const TOKEN = 'mock-permanent-token';

export const TOKEN_AUTH_MOCK_SCENARIOS: Readonly<
  Record<string, { parity: MockAnswer; authStatus?: MockAnswer }>
> = {
  authorized: { parity: admitted() },
  'session-403': { parity: admitted() },
  'button-success': { parity: needsButton, authStatus: admitted({ token: TOKEN }) },
  'button-save-failed': { parity: needsButton, authStatus: admitted({ token: '' }) },
  'button-timeout': { parity: needsButton, authStatus: refused(410, 'button confirm timeout') },
  'button-interrupted': { parity: needsButton, authStatus: refused(503, 'device is busy') },
  'button-511': {
    parity: needsButton,
    authStatus: refused(511, 'session token generate failed', 'SESSION_TOKEN_FAILED', TOKEN),
  },
  occupied: { parity: refused(409, 'another connection is waiting for button confirm') },
  busy: { parity: refused(503, 'device is busy') },
  'parity-511': { parity: refused(511, 'session token generate failed', 'SESSION_TOKEN_FAILED') },
};

export function mockScenario(): string | undefined {
  const name = globalThis.localStorage?.getItem(MOCK_TOKEN_AUTH_SCENARIO_STORAGE_KEY) ?? '';
  return Object.hasOwn(TOKEN_AUTH_MOCK_SCENARIOS, name) ? name : undefined;
}

/** Like the request pipeline, returns the data of a success and throws the whole reply of a failure. */
export async function mockAnswer(
  scenario: string,
  step: 'parity' | 'authStatus',
): Promise<MockAnswer['data']> {
  const answer = TOKEN_AUTH_MOCK_SCENARIOS[scenario]![step]!;
  if (answer.code !== 0) throw answer;
  return answer.data;
}

/** True once: it ends the scenario, so that the reconnect asks the real machine. */
export function takeMockSessionRejection(): boolean {
  if (mockScenario() !== 'session-403') return false;
  globalThis.localStorage.removeItem(MOCK_TOKEN_AUTH_SCENARIO_STORAGE_KEY);
  return true;
}
