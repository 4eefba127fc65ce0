/** Values that belong to an installation and to the machine's makers, not to the program. */

/** From these domains the app is served to users in China, who have help pages of their own. */
export const CHINA_DOMAINS = ['app.orvel-cn.test', 'm.orvel-cn.test'];

/** The machine's boards by their own ids. */
export const boardIds = {
  motion: 'MB',
  second: 'EB',
  fireSafetyBox: 'FIRE_EXTINGUISHER',
};
