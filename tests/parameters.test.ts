/*
 * Checks in memory how the laser parameters of a design are kept or converted when the form, the
 * material or the machine changes. Each test begins with DataSourceHolder.init, because the data
 * source is shared, and then sets an element and changes values the way the form does. Where the
 * machine changes, DataSourceHolder.update brings the next one. Results are read from the stored
 * data of the element or through getProcessDataValues.
 */
import { expect, test } from 'vitest';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import { Cm420Ext } from '@/exts/CM420/device/cm420-ext';
import { FennowMaxExt } from '@/exts/FennowMax/device/fennow-max-ext';
import { LR360Ext } from '@/exts/LR360/lr360-ext';
import { Lr390Ext } from '@/exts/LR390/lr390-ext';
import { createFakeLaser, useFakePage } from '@/exts/laser/fake-laser';
import { DataSourceHolder } from '@/main/shell/project-data/data-source-holder';

useFakePage();

test('a photo is burnt with the parameters that the form of the present machine shows', () => {
  DataSourceHolder.init(createFakeLaser(LR360Ext), undefined);
  // Taken after init and not fetched again after an update, so the tests count on a change of
  // machine keeping this object.
  const source = DataSourceHolder.dataSource!;
  source.canvasId = 'one';
  source.elements = [{ id: 'photo', type: 'BITMAP', isFill: true }];
  // Looks the values up anew at each call, as a saved plan or another machine may replace the
  // object that holds them.
  const jobParameters = () =>
    source.currentDeviceData.displays.get('photo')!.data.BITMAP_ENGRAVING!.parameter.customize;

  const data = { bitmapEngraveMode: 'normal', density: 60, powerMinMaxRange: [1, 90] };
  source.setProcessDataValues('saveParam', { id: 'mine', processingType: 'BITMAP_ENGRAVING', data });
  expect(jobParameters()).toMatchObject(data);

  DataSourceHolder.update(new FennowMaxExt(fakeContexts(), 'Mobile'));
  // Set on the laser without a range of powers. The density of 60 has to survive from the plan
  // that was saved on the first one.
  source.setProcessDataValues('power', 20);
  expect(jobParameters()).toMatchObject({ power: 20, density: 60 });
  // This laser has neither dots nor a range of powers.
  expect(Object.keys(jobParameters()!)).not.toContain('bitmapEngraveMode');
  expect(Object.keys(jobParameters()!)).not.toContain('powerMinMaxRange');

  DataSourceHolder.update(createFakeLaser(LR360Ext));
  // Back on the first laser its own values return, but the range follows the power set meanwhile:
  // [1, 90] becomes [1, 20], with the lower end kept.
  expect(jobParameters()).toMatchObject({ ...data, powerMinMaxRange: [1, 20] });
  const paper = { id: 'paper', processingType: 'BITMAP_ENGRAVING', data: { power: 5 } };
  // A power may come as text. It is stored as '15', while the end of the range becomes the number
  // 15.
  source.setProcessDataValues('saveParam', { ...paper, data: { power: '15' } });
  expect(jobParameters()).toMatchObject({ power: '15', powerMinMaxRange: [1, 15] });
  source.setProcessDataValues('saveParam', paper);
  expect(jobParameters()).toMatchObject({ power: 5, powerMinMaxRange: [1, 5] });

  // The values for grey levels are kept while the picture is dithered.
  source.setProcessDataValues('bitmapMode', 'Floyd');
  // While the picture is dithered, power and range are separate: 80 is stored as the power, and
  // the range stays [1, 5] for the return to grey levels.
  source.setProcessDataValues('power', 80);
  source.setProcessDataValues('bitmapMode', 'grayscale');
  expect(jobParameters()).toMatchObject({ power: 80, powerMinMaxRange: [1, 5] });
});

test('a machine without reliefs engraves the photo of one flat, with values that its form shows', () => {
  DataSourceHolder.init(createFakeLaser(LR360Ext), undefined);
  const source = DataSourceHolder.dataSource!;
  source.canvasId = 'one';
  source.setDeviceFormValues('mode', { value: 'RELIEF_PROCESS', processingTypeList: [] });
  // Replaces the only element and asks for its type, so the same helper serves for a known element
  // and for a new one.
  const typeOf = (id: string, type: string) => {
    source.elements = [{ id, type, isFill: true }];
    return source.getProcessDataValues().processingType;
  };
  expect(typeOf('photo', 'BITMAP')).toBe('RELIEF');
  DataSourceHolder.update(new FennowMaxExt(fakeContexts(), 'Mobile'));
  // The photo still has the relief type of the former machine until this call checks it against
  // the present one.
  source.checkProcessingType();
  expect(typeOf('photo', 'BITMAP')).toBe('BITMAP_ENGRAVING');
  // An element that is added after the change must not get the relief type either.
  expect(typeOf('later', 'PATH')).toBe('FILL_VECTOR_ENGRAVING');
});

test('a machine without rollers burns a design for them as fast as it was meant for the bed', () => {
  DataSourceHolder.init(createFakeLaser(LR360Ext), undefined);
  const source = DataSourceHolder.dataSource!;
  source.canvasId = 'one';
  source.elements = [{ id: 'line', type: 'PATH', isFill: false }];
  source.setProcessDataValues('speed', 100);
  source.setDeviceFormValues('mode', { value: 'LASER_CYLINDER', processingTypeList: [] });
  source.setDeviceFormValues('rotaryAttachmentType', 'roller');
  // The roller makes a quarter of the speed of 100. The next machine has no rollers and must go
  // back to 100, not keep the 25.
  expect(source.getProcessDataValues().speed).toBe(25);
  DataSourceHolder.update(new FennowMaxExt(fakeContexts(), 'Mobile'));
  expect(source.getProcessDataValues().speed).toBe(100);
});

test('the plan for one of two lasers is burnt by that one', () => {
  DataSourceHolder.init(createFakeLaser(LR360Ext), undefined);
  const source = DataSourceHolder.dataSource!;
  source.canvasId = 'one';
  source.elements = [{ id: 'line', type: 'PATH', isFill: false }];
  const burnt = () => {
    const { parameter } = source.currentDeviceData.displays.get('line')!.data.VECTOR_ENGRAVING!;
    return parameter.official;
  };
  // Gives red a power of 90 - 80 * 0 = 90 and blue 90 - 80 * 1 = 10, so the power shows which plan
  // is used.
  const plans = ['red', 'blue'].map((planType, at) => ({ planType, power: 90 - 80 * at }));
  source.setDeviceFormValues('material', { id: 1, processingData: { VECTOR_ENGRAVING: plans } });
  // Choosing a material takes the first plan of its list. The plan for blue is used only after it
  // was chosen.
  expect(burnt()).toMatchObject({ power: 90, processingLightSource: 'red' });
  source.setProcessDataValues('materialType', { type: 'blue', data: { power: 10 } });
  expect(burnt()).toMatchObject({ power: 10, processingLightSource: 'blue' });
});

test('the ultraviolet laser burns what was made for a blue one, which here only frames', () => {
  DataSourceHolder.init(createFakeLaser(LR360Ext), undefined);
  const source = DataSourceHolder.dataSource!;
  source.canvasId = 'one';
  // The first id exists before the change of machine, the second appears only after it. Both the
  // conversion of old values and the defaults for new ones are thus checked.
  const lasers = () =>
    ['line', 'later'].map((id) => {
      source.elements = [{ id, type: 'PATH', isFill: false }];
      return source.getProcessDataValues().processingLightSource;
    });
  source.elements = [{ id: 'line', type: 'PATH', isFill: false }];
  DataSourceHolder.update(createFakeLaser(Lr390Ext));
  expect(lasers()).toEqual(['uv', 'uv']);
  source.setProcessDataValues('materialType', { type: 'blue', data: { power: 10 } });
  expect(lasers()).toEqual(['uv', 'uv']);
  // The best field of a parameter test, for whichever plan.
  for (const planType of ['official', 'blue']) {
    const matrix = { power: 31, speed: 300 };
    source.setMatrixParamFromOutside({ processingType: 'VECTOR_ENGRAVING', planType, matrix });
    expect(lasers()).toEqual(['uv', 'uv']);
  }
  // The Gavro has no values of its own: its jobs take what the design has.
  for (const other of [createFakeLaser(LR360Ext), new Cm420Ext(fakeContexts(), 'Mobile')]) {
    // Goes to the other machine and back in each round, so a light source that was converted for
    // one must not stick to the design.
    DataSourceHolder.update(other);
    expect(lasers()).toEqual(['blue', 'blue']);
    DataSourceHolder.update(createFakeLaser(Lr390Ext));
    expect(lasers()).toEqual(['uv', 'uv']);
  }
});
