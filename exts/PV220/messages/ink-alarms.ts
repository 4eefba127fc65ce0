import type { MessageTable } from '@/ext-framework/messages/catalogue';

const PATHS = 2;
const SLOTS = 6;

/** By kind, the code of the first cartridge's alarm. The codes of the others follow, path by path. */
const firstCodes = { insufficient: 5100, low: 5112, not_in_place: 5130 } as const;

const fill = (template: string, values: Record<string, unknown>) =>
  template.replace(/\{(\w+)\}/g, (_, name) => String(values[name]));

/** Builds the alarm texts of all cartridges from the sentences and the names of the inks in one language. */
export function inkAlarmTexts(templates: MessageTable): MessageTable {
  const texts: MessageTable = {};
  for (const [kind, first] of Object.entries(firstCodes)) {
    for (let at = 0; at < PATHS * SLOTS; at++) {
      const path = Math.floor(at / SLOTS) + 1;
      const slot = (at % SLOTS) + 1;
      const ink = templates[`ink.${path}.${slot}`]!;
      // Such a slot holds one of two inks, depending on the heads.
      const content = ink.includes('/') ? 'content_of_either' : 'content';
      const key = `device.pv220.${first + at}`;
      texts[key] = fill(templates[kind]!, { ink, path, slot });
      texts[`${key}.content`] = fill(templates[`${kind}.${content}`]!, { ink, path, slot });
    }
  }
  return texts;
}
