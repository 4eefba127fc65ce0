/*
 * Checks that the servers of a road end up as its cable was last left, even if it moves while they
 * are still opening.
 */
import { createServer } from 'node:http';
import { setImmediate } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { freeAddress } from '@/tests/harness/free-address';
import { Road } from './road';

test.each([
  ['at once', () => undefined],
  ['a moment later', () => setImmediate()],
])('a cable that is pulled out and put in again %s opens its servers, and closes them', async (_, wait) => {
  const road = new Road(await freeAddress());
  const servers = [createServer(), createServer()];
  for (const [at, server] of servers.entries()) road.serve(8080 + at, server);
  const areOpen = () => servers.map(({ listening }) => listening);
  const first = road.plugIn();
  await wait();
  road.pullOut();
  await wait();
  // Both calls are awaited, because the second may have to wait for openings that the first has
  // begun.
  await Promise.all([first, road.plugIn()]);
  expect(areOpen()).toEqual([true, true]);
  road.pullOut();
  const last = road.plugIn();
  await wait();
  road.pullOut();
  await last;
  expect(areOpen()).toEqual([false, false]);
});
