import type { CheckRule } from '@/ext-framework/core/checks/check-chain';
import { refusalOnAllScreens } from '@/ext-framework/core/messages/native-warning';
import type { FennowMaxExt } from '../device/fennow-max-ext';

type Rule = CheckRule<FennowMaxExt>;

const BOARD_OR_RISER = 'device.fennowmini.border_heighten_tip';

/** Before a part counts as open or missing, the machine is asked again if its last answer got lost. */
export const partRule = ({ check, ...rule }: Rule): Rule => ({
  ...rule,
  async check(ext, args) {
    const isRefused = await check(ext, args);
    if (!isRefused || !ext.fitted.isUnknown) return isRefused;
    await ext.fitted.refreshSupport();
    return check(ext, args);
  },
});

/** A riser only counts with its door closed, as otherwise light gets out. */
const hasSupport = ({ page }: FennowMaxExt) =>
  page.drawerStatus || (page.heightenStatus && page.heightenDoorStatus);

const isRiserOpen = ({ page }: FennowMaxExt) => page.heightenStatus && !page.heightenDoorStatus;

export const tellOtherSupport = refusalOnAllScreens('device.fennowmax.support_changed');

/** The material lies on the base board, or in a riser in its place. */
export const supportRules: Readonly<Record<string, Rule>> = {
  heightenOrDrawerCheck: partRule({
    check: (ext) => !hasSupport(ext),
    handler(ext) {
      if (isRiserOpen(ext)) return ext.emitError('device.fennowmini.no_heighten_door');
      return ext.emitError(BOARD_OR_RISER, 'info', {
        boardOrHeighten: 'device.fennowmini.base_board_heighten',
      });
    },
  }),
  drawer: {
    async check(ext) {
      await ext.fitted.refreshSupport();
      return !ext.page.drawerStatus;
    },
    handler: (ext) =>
      ext.emitError(BOARD_OR_RISER, 'info', { boardOrHeighten: 'device.fennowmini.base_board' }),
  },
  isNeedHeightenOrDrawer: {
    async check(ext) {
      if ((ext.processingMode ?? 'LASER_PLANE') !== 'LASER_PLANE') return false;
      await ext.fitted.refreshSupport();
      return !hasSupport(ext);
    },
    handler(ext) {
      if (isRiserOpen(ext)) return ext.emitError('device.fennowmini.no_heighten_door');
      const names = ['device.fennowmini.processing_baseboard', 'device.fennowmini.heighten'];
      const boardOrHeighten = names.map((name) => ext.formatMsg(name)).join('/');
      return ext.emitError(BOARD_OR_RISER, 'info', { boardOrHeighten });
    },
  },
  support: {
    check: async ({ fitted, focus, programs: { design } }) =>
      focus.isOfOtherSupport(design) || (await fitted.isProgramForAnother()),
    handler: tellOtherSupport,
  },
  /** Only refuses jobs of this phone: nobody knows here what another phone's job was made for. */
  jobSupport: {
    check: async ({ processor }) => (await processor.findOtherParts()).hasOtherSupport,
    handler: tellOtherSupport,
  },
};
