/*
 * Describes the printer's calls as M-codes for a serial line. A command is fixed text or a
 * function that builds it from the caller's data, and a dataTransform turns the returned text into
 * a value. Names pass through quoted on their way into a command, so an unsuitable one throws
 * before there is a command to send.
 */
import type { ApiEntry } from '@/ext-framework/contract/device-api';

const DEVICE_CODES = [
  ...['M2003', 'M2002', 'M318', 'M340', 'M15', 'M366', 'M1109', 'M345'],
  ...['M99', 'M1099', 'M1113', 'M25', 'M21', 'M7', 'M810'],
];

/** A quote or a line end would let the name begin another argument or command. */
function quoted(text: string): string {
  if (/["\r\n]/.test(text)) throw new Error('a name can have no quotes and no line ends');
  return `"${text}"`;
}

/**
 * The text is a JSON object of levels by network name: {"Home": -50} becomes [{ ssid: 'Home',
 * level: -50 }].
 */
function readNetworks(text: string) {
  try {
    const levels: Record<string, number> = JSON.parse(text);
    return Object.entries(levels).map(([ssid, level]) => ({ ssid, level }));
  } catch {
    // Text that is no JSON ends here, and so does a JSON null, which Object.entries refuses. The
    // caller gets an empty list, as when no network was found.
    return [];
  }
}

/** For hosts with a serial line: a question or a command, and what is made of the answer. */
export const filmMcodeApis: ApiEntry[] = [
  { name: 'startPrint', type: 'get', cmd: '', options: { timeout: 5000 }, does: 'make' },
  { name: 'cancelPrint', type: 'get', cmd: 'M108', options: { timeout: 5000 } },
  { name: 'pausePrint', type: 'set', cmd: 'M22 S1' },
  { name: 'resumeProcessing', type: 'set', cmd: 'M22 S0', does: 'make' },
  { name: 'ip', type: 'get', cmd: 'M2002', options: { timeout: 5000 } },
  {
    name: 'listWifi',
    type: 'get',
    cmd: 'M2000',
    options: { timeout: 10_000, paramsTransform: () => 'N2', dataTransform: readNetworks },
  },
  {
    name: 'configWifi',
    type: 'set',
    cmd: ({ data }: { data: { username: string; passwd: string } }) =>
      `M2001 ${quoted(data.username)} ${quoted(data.passwd)}`,
    options: { timeout: 3000 },
    noLog: true,
  },
  { name: 'setDeviceName', type: 'set', cmd: (name: string) => `M100 ${quoted(name)}` },
  {
    name: 'deviceInfo',
    type: 'get',
    // Without a code the 15 of DEVICE_CODES are asked; a given one is added as the 16th. The
    // spread makes a new array, so the shared list never grows.
    cmd: (code?: string) => [...DEVICE_CODES, ...(code ? [code] : [])],
    options: { timeout: 5000, dataTransform: (text: string) => text },
  },
  { name: 'setFileTransferStatus', type: 'get', cmd: 'M325', options: { timeout: 5000 } },
];
