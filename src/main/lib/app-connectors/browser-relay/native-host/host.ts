// The program that browsers start to connect the extension to the application.

import { PORT_FILE_VARIABLE, runNativeHost } from './host-program.ts';

try {
  const portFile = process.env[PORT_FILE_VARIABLE] ?? '';
  await runNativeHost(portFile, { input: process.stdin, output: process.stdout });
  process.exit(0);
} catch {
  // The application does not run. The extension tries again later.
  process.exit(1);
}
