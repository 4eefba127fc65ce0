/*
 * Runs ExtEmitterBase on fake definitions and checks what it looks up there: the API table for a
 * connection, device errors by code and work areas by key. Fallbacks get the same attention as
 * hits.
 */
import { expect, it } from 'vitest';
import type { DeviceException } from '../../contract/device-exception';
import { fakeDefinition } from '../fake-ext';
import { ExtEmitterBase } from './ext-emitter-base';

const old = [{ name: 'old' }];
const protocols = { network: old, networkNew: () => [{ name: 'new' }], serial: () => [{ name: 'serial' }] };

// The new table needs both the flag and a function in networkNew. So USB with the flag set still
// gets the old one when networkNew is missing or is a plain array.
it.each([
  ['WIFI', false, protocols, old],
  ['ETH', true, protocols, [{ name: 'new' }]],
  ['USB', true, { network: old }, old],
  ['USB', true, { network: old, networkNew: [{ name: 'table' }] as never }, old],
  ['SERIAL', true, protocols, [{ name: 'serial' }]],
  ['SERIAL', false, {}, undefined],
] as const)('chooses the API table for %s, new protocol %s', (type, useNewProtocol, known, table) => {
  const ext = new ExtEmitterBase(fakeDefinition({ protocols: known as typeof protocols }));
  ext.useNewProtocol = useNewProtocol;
  expect(ext.getProtocolConfig(type)).toEqual(table);
});

it('hands out copies of the errors in a map, and the entries of a list', () => {
  const lid: DeviceException = { code: 'E1', msg: 'lid' };
  const mapped = new ExtEmitterBase(fakeDefinition({ deviceExceptions: { E1: lid } }));
  expect(mapped.getExceptionsByKey('E1')).toEqual(lid);
  expect(mapped.getExceptionsByKey('E1')).not.toBe(lid);
  const listed = new ExtEmitterBase(fakeDefinition({ deviceExceptions: [lid] }));
  expect(listed.getExceptionsByKey('E1')).toBe(lid);
  for (const ext of [mapped, listed]) {
    expect(ext.exceptionsKeys).toEqual(['E1']);
    // A plain object inherits toString, so a bare index into the map would find a function here.
    // The own-property check keeps it out.
    expect(ext.getExceptionsByKey('toString')).toBeUndefined();
  }
});

it('has a work area for every key', () => {
  const curved = { key: 'CURVE_PROCESS', width: 100, height: 80 };
  const processingArea = { base: { width: 400, height: 300 }, data: [curved] };
  const ext = new ExtEmitterBase(fakeDefinition({ processingArea }));
  expect(ext.getProcessingAreaByKey('CURVE_PROCESS')).toBe(curved);
  // No entry has this key, so the lookup falls back to the base area of 400 by 300.
  expect(ext.getProcessingAreaByKey('LASER_PLANE')).toBe(processingArea.base);
});
