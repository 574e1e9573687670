import path from 'node:path';
import type { NativeSystem } from '../system.ts';

const browsers = ['Chromium', 'Google Chrome', 'Microsoft Edge'];

export const macos: NativeSystem = {
  hasDisplay: () => true,
  browsers({ HOME = '' }) {
    const folders = ['/Applications', path.join(HOME, 'Applications')];
    return browsers.flatMap((name) =>
      folders.map((folder) => path.join(folder, `${name}.app/Contents/MacOS/${name}`)),
    );
  },
  open: (target) => ['open', target],
  reveal: (file) => ['open', '-R', file],
  keepAwake: () => ['caffeinate', '-i', 'cat'],
  screenLock: () => ({
    command: ['ioreg', '-n', 'Root', '-d1'],
    locked: /"CGSSessionScreenIsLocked"\s*=\s*Yes/,
  }),
  socketIn: (directory) => path.join(directory, 'SingletonSocket'),
};
