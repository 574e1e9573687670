import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Translator } from '#shared/locale/translate.ts';
import type { DragSource } from './drag-source.ts';
import type { GuidePanel } from './authorization-guide.ts';

interface Deps {
  source: DragSource;
  t: Translator;
  start?: (file: string, args: string[]) => ChildProcess;
}

/** The text is passed as an argument, so that nothing in it is run. */
const dialogScript = `function run([text, button]) {
  const application = Application.currentApplication();
  application.includeStandardAdditions = true;
  application.displayDialog(text, { buttons: [button], defaultButton: button });
}`;

/** Shows the application in the Finder, to be dragged into the settings, and says so in a native dialog. */
export async function showNativePanel({
  source,
  t,
  start = spawnQuietly,
}: Deps): Promise<GuidePanel> {
  if (source.success) await once(start('open', ['-R', source.source.appPath]), 'spawn');
  const text = t(
    source.success
      ? 'devizovev-connector.macPermissions.drag'
      : 'devizovev-connector.macPermissions.switchOn',
  );
  const args = ['-l', 'JavaScript', '-e', dialogScript, text, t('common.close')];
  const dialog = start('/usr/bin/osascript', args);
  await once(dialog, 'spawn');
  return {
    get isVisible() {
      return dialog.exitCode === null && dialog.signalCode === null;
    },
    close: () => void dialog.kill(),
  };
}

function spawnQuietly(file: string, args: string[]): ChildProcess {
  return spawn(file, args, { stdio: 'ignore' });
}
