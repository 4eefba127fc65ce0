import type { Translate } from '../../contract/app-context';
import { AccessoryConnectStatus, type AccessoryEntry, type PurifierRecord } from '../accessory-service';
import { accessoryImages } from '../pictures/accessory-images';
import { PURIFIER_INFO_KEY } from './purifier-record';

// Reads the answers of the accessories. Their parts come in no fixed order.

/** How accessories confirm a command. */
export const isAccepted = (answer: unknown) => typeof answer === 'string' && /^\s*ok/i.test(answer);

const tokensOf = (text: string) => text.trim().split(/\s+/);

/** A serial number may contain anything, also text that looks like a value. */
const outsideQuotes = (text: string) => text.replace(/"[^"]*"/g, '""');

/** With this a purifier's type begins. The rest is the build. */
const PURIFIER_TYPE = '45';

export const AccessoryType = { PURIFIER: 'purifier' } as const;

/** The kind of the linked accessory, as a model's events get it. */
export const AccessoryKind = { other: AccessoryType.PURIFIER } as const;

const NAME_KEY = 'device.plugin.purifierName';

/** Reads the dongle's lists, with "number,address,type,linked;" for each accessory. All types but purifiers are left out. */
export function parsePartList(text: string): AccessoryEntry[] {
  return text.split(';').flatMap((entry, sort) => {
    const [, id = '', type = '', linked] = entry.split(',').map((field) => field.trim());
    if (type.length <= 4 || !type.startsWith(PURIFIER_TYPE)) return [];
    return {
      id,
      name: NAME_KEY,
      cover: accessoryImages.devicePurifier,
      type: AccessoryType.PURIFIER,
      infoKey: PURIFIER_INFO_KEY,
      connectedStatus: linked === '1' ? AccessoryConnectStatus.SUCCESS : AccessoryConnectStatus.DEFAULT,
      sort,
    };
  });
}

/** The name ends with the last characters of the address, to tell purifiers apart. */
export const accessoryName = ({ id = '' }: Partial<AccessoryEntry>, translate: Translate): string =>
  translate(NAME_KEY, { mask: id.replaceAll(':', '').slice(-4) });

/** The number after the letter. */
export function parseTaggedNumber(text: string, letter: string): number | undefined {
  const found = outsideQuotes(text).match(new RegExp(`${letter}(-?\\d+(?:\\.\\d+)?)`));
  return found ? Number(found[1]) : undefined;
}

export function parseQuotedField(text: string, key: string): string | null {
  return text.match(new RegExp(`${key}"([^"]+)"`))?.[1] ?? null;
}

/**
 * The filters in the order in which the air passes them: pre-filter, medium, activated carbon, carbon cloth, high
 * efficiency.
 */
export const FILTER_LETTERS = ['H', 'I', 'J', 'K', 'L'] as const;

export interface PurifierInfo extends PurifierRecord {
  purifierVersion: string;
  exception: string | null;
  cartridgeLifeList: (number | undefined)[];
  snCode: string | null;
}

/** Reads the purifier's answer about itself: the version in two parts, the gear, then the rest. */
export function parsePurifierInfo(reply: string): PurifierInfo {
  const [release = '', build = '', gear] = reply.trim() ? tokensOf(reply) : [];
  return {
    purifierVersion: `${release.replace(/^V/, '')} ${build}`.trim(),
    purifierGear: gear && readGear(gear),
    exception: tokensOf(outsideQuotes(reply)).find((token) => /^S\d+$/.test(token)) ?? null,
    cartridgeLifeList: FILTER_LETTERS.map((letter) => parseTaggedNumber(reply, letter)),
    snCode: parseQuotedField(reply, 'E:'),
  };
}

function readGear(token: string): string {
  if (token.includes('D')) return 'A0';
  return token.includes('C') ? 'C0' : token;
}

/** What can be wrong with a purifier. */
export type PurifierFault = 'S1' | 'S2' | 'S4';

/** Each fault is a bit of the code that the purifier reports. */
const FAULT_BITS: readonly (readonly [number, PurifierFault])[] = [
  [1, 'S1'],
  [2, 'S2'],
  [4, 'S4'],
];

export const purifierFaults = FAULT_BITS.map(([, fault]) => fault);

/** The code may name several, and "S0" none. */
export function faultsOf(exception: string | null | undefined): PurifierFault[] {
  const code = exception?.match(/^S([0-7])$/)?.[1];
  return FAULT_BITS.filter(([bit]) => Number(code ?? 0) & bit).map(([, fault]) => fault);
}

export interface PurifierReport {
  /** Undefined when the report doesn't name it. */
  gear?: string;
  /** The code as it was reported. */
  exception?: string;
  faults: PurifierFault[];
  /** For each filter, a letter and a number. */
  filterTokens?: string[];
}

/** What the purifier reports by itself: "M9039 <gear> <fault> <filters> <end>", the fault only where there is one. */
export function parsePurifierReport(text: string): PurifierReport {
  const [, gear, third, ...rest] = tokensOf(text);
  if (!gear) return { faults: [] };
  const exception = tokensOf(text).find((token) => /^S\d+$/.test(token));
  const hasNoFault = third?.includes('H');
  return {
    ...(gear.includes('C') ? { gear: 'C0' } : gear.includes('A') && { gear }),
    exception,
    faults: faultsOf(exception),
    ...(third && { filterTokens: (hasNoFault ? [third, ...rest] : rest).slice(0, -1) }),
  };
}

export const parseFilterLife = (tokens: readonly string[]) =>
  tokens.map((token) => Number.parseInt(token.slice(1), 10));
