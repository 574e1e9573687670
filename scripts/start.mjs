// Installs and builds what is missing, then runs the application.
import { build, howToInstall, installPackages, installPrograms, say } from './setup.mjs';

installPackages();
const hasDisplay = process.env.DISPLAY || process.env.WAYLAND_DISPLAY;
if (hasDisplay && installPrograms(['chromium']).length > 0) {
  say(`For windows of its own, ${howToInstall(['chromium'])}`);
}
build();
await import('./run.mjs');
