/*
 * Answers both manifest addresses with an empty JSON object, sent without the `{code, data}`
 * record around it.
 */
import { type CloudRoutes, RawReply } from '../route';

const manifest = () => new RawReply('application/json', '{}');

/** Nobody has published newer language packs. */
export const languageRoutes: CloudRoutes = {
  'GET resource/i18n-upload/t7kApp/client/manifest.json': manifest,
  'GET i18n-upload/t7kApp/client/manifest.json': manifest,
};
