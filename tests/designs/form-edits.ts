/*
 * Plays a user who draws on a canvas and sets burning values in the parameter form. openForm ties
 * a data source to the canvas and has to come first, since editInForm works on the form it
 * answers. editInForm then mixes random canvas steps with random form choices, all drawn from one
 * seed.
 */
import type { CanvasDriver } from '@/canvas/testing/driver';
import { createSteps } from '@/canvas/testing/random-steps';
import type { ProcessingType } from '@/ext-framework/contract/processing';
import type { SabloMaxDevice } from '@/exts/laser/device/sablo-max-device';
import { DataSourceHolder } from '@/main/shell/project-data/data-source-holder';
import type { ProjectDataSource } from '@/main/shell/project-data/project-data-source';
import type { DisplayJSON } from '@/main/shell/project-data/project-types';
import { finishEditing } from './edited-canvas';
import { diceOf } from './random-shapes';

const STEPS = 25;
/** These steps need the editor around the canvas. */
const LEFT_OUT = [
  ...['write a text', 'fill', 'add a project', 'use a template', 'edit the nodes'],
  ...['undo', 'redo', 'undo several', 'redo several', 'drag, undone under way'],
];

export const displaysOn = ({ canvas }: CanvasDriver) =>
  canvas.exportCanvasJSON() as unknown as (DisplayJSON & { visible?: boolean })[];

/** The parameter form of a page with this canvas. */
export function openForm(laser: SabloMaxDevice, driver: CanvasDriver): ProjectDataSource {
  const { canvas } = driver;
  DataSourceHolder.init(laser, { canvas, canvasList: new Map([[canvas.id, canvas]]) });
  const form = DataSourceHolder.dataSource!;
  form.canvasId = canvas.id;
  // Shapes that are drawn later reach the form through this event. Source and target are the same
  // canvas, as nothing is copied between two.
  canvas.on('NEW_DISPLAYS_ADDED', (added) => {
    const displayJSONs = added as unknown as DisplayJSON[];
    form.setDisplays({ sourceCanvasId: canvas.id, targetCanvasId: canvas.id, displayJSONs });
  });
  return form;
}

/** Draws like a user who also chooses how some of it is burnt. Answers the steps. */
export function editInForm(seed: number, driver: CanvasDriver, form: ProjectDataSource): string[] {
  const { canvas } = driver;
  const roll = diceOf(seed);
  const one = <T>(list: readonly T[]) => list[roll(list.length)]!;
  // The canvas steps share this roll with the choices below, so one more roll anywhere changes
  // everything that a seed does afterwards.
  const steps = Object.entries(createSteps(driver, roll)).filter(([name]) => !LEFT_OUT.includes(name));
  // These are functions so that the processing types are asked for at the moment of the choice.
  // Power and speed run from 5 to 84, repeat from 1 to 4.
  const values: Record<string, () => unknown> = {
    processingType: () => one(form.getProcessingTypes({ mode: 'LASER_PLANE' })).value as ProcessingType,
    power: () => 5 + roll(80),
    speed: () => 5 + roll(80),
    repeat: () => 1 + roll(4),
    processIgnore: () => roll(4) === 0,
  };
  const choose = () => {
    finishEditing(driver);
    // About half of the shapes are chosen, which may also be none.
    const some = canvas.getViewportDisplayObjects().filter(() => roll(2) === 0);
    canvas.updateSelectedByIds(some.map(({ id }) => id));
    // The form needs the selection before it is asked for its processing types or given a value.
    form.elements = canvas.exportSelectedJSON() as unknown as DisplayJSON[];
    const key = one(Object.keys(values));
    const value = values[key]!();
    form.setProcessDataValues(key, value);
    return `${key} ${value} for ${some.map(({ id }) => id).join(' and ')}`;
  };
  const done = Array.from({ length: STEPS }, () => {
    const [name, run] = one(steps);
    const isChoice = roll(2) === 0;
    const what = isChoice ? choose() : name;
    if (!isChoice) run();
    driver.frame();
    return what;
  });
  finishEditing(driver);
  return done;
}
