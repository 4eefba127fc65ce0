/*
 * Offers the bridge endpoints for the first filling of a new UV printer with ink and for the
 * question where its set-up goes on. The ink guide checks the printer, parks the head, moves the
 * white ink and then repeats a loop: print a pattern, take the user's judgement, print again if
 * the outcome is "retry". Printing and judging share the notes in `patterns`, so a judgement can't
 * reach a printer other than the one that printed.
 */
import * as z from 'zod';
import { assertExtMethod, callEndpoint, extMember, workEndpoint } from '../core/call';
import type { BridgeEndpoint } from '../core/registry';
import { flag, list, number, record, text, wrapped } from '../core/shapes';
import { ackUnlessBusy, parking, resumedService, startAck } from './uv-tasks';

/**
 * Only the start of a pattern and its confirmation use these notes; the other calls go to the
 * current device unchecked.
 */
const patterns = resumedService('inkGuide');
const inkGuide = { target: patterns.target };
/**
 * Includes the plain target. `startNeedleBreak` replaces it after the spread, while the white ink
 * cycle keeps it and so doesn't count as the beginning of a pattern.
 */
const guideAck = { ...inkGuide, response: startAck, shape: ackUnlessBusy('ink-guide task') };
/**
 * Optional, as a pattern may concern one head only; the other is then left out.
 */
const judgement = z.enum(['ok', 'bad']).optional();

/**
 * Casts such as `key as 'ink'` only satisfy the compiler. They neither check nor change the value,
 * so the permitted values stand in the response schemas alone.
 */
const inkGuideEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    ...inkGuide,
    url: 'pv/inkGuide/restore',
    description: 'At which screen the ink guide opens; 5 is its last one',
    response: z.object({ step: z.int().min(0).max(5) }),
    method: 'restore',
    shape: wrapped('step', number),
  }),
  callEndpoint({
    ...inkGuide,
    url: 'pv/inkGuide/runDetection',
    description: 'Whether the printer has all that its first ink needs',
    response: z.object({
      allPass: z.boolean(),
      items: z.array(
        z.object({
          key: z.enum(['ink', 'waste', 'moisturize', 'filter']),
          pass: z.boolean(),
          blockKey: z.string(),
        }),
      ),
    }),
    method: 'runDetection',
    shape: record({
      allPass: flag,
      items: list(record({ key: (key) => key as 'ink', pass: flag, blockKey: text })),
    }),
  }),
  callEndpoint({
    ...inkGuide,
    url: 'pv/inkGuide/parkPrintHead',
    begins: true,
    description: 'Moves the head out of the way of a hand',
    response: parking,
    method: 'parkPrintHead',
    // The guide calls its reason `reason`, whereas the shared parking answer calls it `code`. `{
    // success: false, reason: 'x' }` thus becomes `{ success: false, code: 'x' }`.
    shape: (answer) => {
      const { success, reason } = record({ success: flag, reason: text })(answer);
      return { success, code: reason };
    },
  }),
  callEndpoint({
    ...guideAck,
    url: 'pv/inkGuide/startWhiteInkCycle',
    begins: true,
    description: 'Pumps the white ink around, or goes on without',
    request: z.object({ skip: z.boolean() }),
    method: 'startWhiteInkCycle',
    args: ({ skip }) => [skip],
  }),
  workEndpoint({
    url: 'pv/inkGuide/getNeedleBreakContext',
    description: 'Which heads the user judges by their pattern, and how often it was repeated',
    response: z.object({ retryCount: z.int(), heads: z.array(z.enum(['head1', 'head2'])) }),
    // The guide is fetched once, before the first wait. Fetched again for the second call, it
    // could belong to another printer if the user has switched meanwhile.
    async run() {
      const guide = inkGuide.target();
      return {
        retryCount: number(await assertExtMethod(guide, 'getRetryCount')()),
        heads: list((head) => head as 'head1')(await assertExtMethod(guide, 'getCurrentHeads')()),
      };
    },
  }),
  callEndpoint({
    ...guideAck,
    url: 'pv/inkGuide/startNeedleBreak',
    begins: true,
    description: 'Fills the heads and prints the pattern that shows blocked nozzles',
    target: patterns.toBegin,
    method: 'startNeedleBreak',
  }),
  callEndpoint({
    ...inkGuide,
    url: 'pv/inkGuide/confirmNeedleBreak',
    description: 'Takes what the user has seen in the pattern; "retry" asks for another one',
    request: z.object({ choices: z.object({ head1: judgement, head2: judgement }) }),
    response: z.object({ outcome: z.enum(['done', 'retry', 'exhausted']) }),
    target: patterns.toGoOn,
    method: 'confirmNeedleBreak',
    // Unpacks the request: the method gets the object with `head1` and `head2` itself.
    args: ({ choices }) => [choices],
    shape: wrapped('outcome', (outcome) => outcome as 'done'),
  }),
  callEndpoint({
    ...inkGuide,
    url: 'pv/inkGuide/cancel',
    description: 'Ends what the guide is at',
    method: 'invalidate',
  }),
  callEndpoint({
    ...inkGuide,
    url: 'pv/inkGuide/resetNeedleBreak',
    description: 'Begins the patterns anew, with all heads',
    method: 'resetNeedleBreak',
  }),
];

/**
 * Takes its target straight from `extMember`, as the question continues no earlier work and can be
 * asked again at will.
 */
const onboardingEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    target: extMember('onboarding'),
    url: 'pv/onboarding/decide',
    description: 'Where the set-up of a new printer goes on; to be asked after each part of it',
    response: z.object({
      action: z.enum(['none', 'welcome', 'resume']),
      segments: z.array(z.string()),
      focus: z.string(),
    }),
    method: 'decide',
    shape: record({ action: (action) => action as 'none', segments: list(text), focus: text }),
  }),
];

/** The first filling with ink of a new UV printer, and the next step of its set-up. */
export const uvSetUpEndpoints: BridgeEndpoint[] = [...inkGuideEndpoints, ...onboardingEndpoints];
