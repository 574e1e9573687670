import path from 'node:path';
import { pathToFileURL } from 'node:url';
import type { NativeSystem } from '../system.ts';

const browsers = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge',
];
const fileManager = 'org.freedesktop.FileManager1';

export const linux: NativeSystem = {
  hasDisplay: ({ DISPLAY, WAYLAND_DISPLAY }) => Boolean(DISPLAY || WAYLAND_DISPLAY),
  browsers({ PATH = '' }) {
    const folders = PATH.split(path.delimiter).filter(Boolean);
    return browsers.flatMap((name) => folders.map((folder) => path.join(folder, name)));
  },
  open: (target) => ['xdg-open', target],
  reveal(file) {
    // An apostrophe would end the quoted string in the command's argument syntax.
    const url = pathToFileURL(file).href.replaceAll("'", '%27');
    const call = ['call', '--session', '--timeout=3', `--dest=${fileManager}`];
    const object = `--object-path=/${fileManager.replaceAll('.', '/')}`;
    return ['gdbus', ...call, object, `--method=${fileManager}.ShowItems`, `['${url}']`, ''];
  },
  keepAwake(id, reason) {
    const names = [`--who=${id}`, `--why=${reason}`];
    return ['systemd-inhibit', '--what=idle:sleep', '--mode=block', ...names, 'cat'];
  },
  socketIn: (directory) => path.join(directory, 'SingletonSocket'),
};
