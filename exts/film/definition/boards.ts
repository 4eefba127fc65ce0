/** The boards of a printer, by the names under which its firmware and the firmware packages list their versions. */
export interface FilmBoards {
  /** What the main board runs. The service counts with the version of its laser part. */
  mainService: string;
  laserService: string;
  /** In the roaster, which not every printer has. */
  heater: string;
  /** All boards that a firmware package updates. */
  modules: readonly string[];
}

const heater = 'heater-board-app';

function boards(main: string, motion: string): FilmBoards {
  const mainService = `${main}-mainservice`;
  return {
    mainService,
    laserService: `${main}-laserservice`,
    heater,
    modules: [
      'bottom-board-app',
      'carriage-board-app',
      heater,
      `${main}-image`,
      mainService,
      `${motion}-app`,
      'top-board-app',
    ],
  };
}

export const pv210Boards = boards('main-board', 'motion-board');
export const pv230Boards = boards('main-board-v2', 'motion-board-v2');
