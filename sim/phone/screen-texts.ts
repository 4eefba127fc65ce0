/**
 * Holds the titles and texts of the prompts as plain data, found in two steps: the notice's name
 * gives the field to look at, and the value of that field in the payload gives the pair. A
 * `deviceAuthState` whose `state` is `busy`, for example, leads to 'The machine is busy'. A value
 * without an entry gives undefined, so a lookup has to allow for that. `{device}` marks the place
 * of the machine's name and occurs only in the texts of `deviceAuthState`.
 */
type Text = [title: string, text: string];

/** The native app's texts for the user, by the name of the page's notice and the value of the field that decides. */
export const promptTexts: Record<string, { field: string; texts: Record<string, Text> }> = {
  deviceAuthState: {
    field: 'state',
    texts: {
      waiting: ['Press the button on the machine', '{device} wants to know that you stand beside it.'],
      success: ['Connected', '{device} lets this phone in.'],
      timeout: ['Nobody pressed the button', 'Connect {device} again and press its button in time.'],
      busy: ['The machine is busy', 'Connect {device} again when its job has ended.'],
      occupied: ['Somebody else is connecting', 'Another phone waits for the button of {device}.'],
      failed: ['The machine could not open a session', 'The app tries {device} again by itself.'],
    },
  },
  mdSafetyAlert: {
    field: 'kind',
    texts: {
      machineLock: ['The safety key has stopped the job', 'The machine does not find its key any more.'],
      safetyDoor: ['The safety door has stopped the job', 'Close the door of the room, then start anew.'],
      emergencyStop: [
        'Emergency stop',
        'Cut the power and look for the cause. Then release the button and switch on again.',
      ],
    },
  },
  mdStartError: {
    field: 'code',
    texts: {
      LR_MD_KEY_NOT_DETECTED: ['No safety key', 'Press the machine’s button while the door is open.'],
      LR_MD_DOOR_OPEN: ['The door of the room is open', 'Close it, then start again.'],
      LR_MD_POWERING_ON: ['The laser is powering on', 'Wait for 20 seconds, then start again.'],
      LR_MD_LASER_WARMING: ['The laser is warming up', 'Wait for a moment, then start again.'],
    },
  },
};
