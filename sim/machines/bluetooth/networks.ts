/** A Wi-Fi network that new machines see. The names say what happens to a machine that joins. */
export interface SimulatedNetwork {
  name: string;
  signal: string;
  password: string;
  ending?: 'offline' | 'linkBreaks' | 'silence';
}

export const WIFI_PASSWORD = 'orvel123';

const network = (name: string, signal: string, ending?: SimulatedNetwork['ending']): SimulatedNetwork => ({
  name,
  signal,
  ending,
  password: WIFI_PASSWORD,
});

export const networks: SimulatedNetwork[] = [
  network('Workshop', '-48'),
  network('Café «Zur Säge»; Gäste', '-57'),
  network('No internet', '-63', 'offline'),
  network('Bluetooth breaks', '-70', 'linkBreaks'),
  network('Never answers', '-78', 'silence'),
];

/** Listed too, though the app can't use it. */
export const OPEN_NETWORK = { name: 'Open to all', signal: '-51' };

/** The firmware's words for what went wrong. */
export const WifiError = { NO_NETWORK: 4, WRONG_PASSWORD: 5 } as const;
export const UNKNOWN_BIND_CODE = 10011;

/** The network that the credentials open. */
export function openNetwork(name: string, password: string): SimulatedNetwork | undefined {
  return networks.find((known) => known.name === name && known.password === password);
}
