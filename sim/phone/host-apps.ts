/** The native apps that can be around the page, by their ids. */
export const hostApps = { machines: 'orvel-desktop', design: 'vyx-desktop' } as const;
