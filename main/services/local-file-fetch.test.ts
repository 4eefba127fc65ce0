import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { setLocalServerPort } from '../bridge/local-server';
import { patchFetchToPhone } from './local-file-fetch';

const original = vi.fn();

beforeEach(() => {
  original.mockClear();
  vi.stubGlobal('fetch', original);
  patchFetchToPhone('10.0.0.2');
});

afterEach(() => {
  vi.unstubAllGlobals();
});

it.each([
  'vyxfetch://vyxfile/localhost/job/a&b %231+2%25.txt',
  'vyxfetch://vyxfilelocalhost/job/a&b %231+2%25.txt',
  'vyxfetch://vyxfilejob/a&b %231+2%25.txt',
])('reads %s from the phone', async (address) => {
  await fetch(address, { method: 'GET' });
  const url = 'http://10.0.0.2:12332/readFile?filePath=job/a%26b %231%2B2%25.txt';
  expect(original).toHaveBeenCalledWith(url, expect.objectContaining({ method: 'POST' }));
});

it('sends calls of the local server to the phone and leaves others alone', async () => {
  const options = { method: 'PUT' };
  await fetch('http://localhost:12332/savefile?path=a', options);
  await fetch('http://localhost:5173/a.json', options);
  expect(original.mock.calls).toEqual([
    ['http://10.0.0.2:12332/savefile?path=a', options],
    ['http://localhost:5173/a.json', options],
  ]);
});

it('stays with the usual port when the phone tells none', async () => {
  for (const port of [Number(null), Number(undefined)]) setLocalServerPort(port);
  await fetch('vyxfetch://vyxfile/a.txt');
  expect(original).toHaveBeenCalledWith(expect.stringContaining('10.0.0.2:12332/'), expect.anything());
});
