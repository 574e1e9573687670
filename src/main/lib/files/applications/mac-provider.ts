import * as z from 'zod';
import { readMacBundleIconBase64 } from './dev-tools/mac-tools.ts';
import { execFileProbe, type ProbeHost } from './dev-tools/probe.ts';
import { waitForFileApplicationLauncher } from './launcher.ts';
import {
  type ApplicationList,
  type FileApplicationProvider,
  type LaunchHooks,
  toPngDataUrl,
} from './provider.ts';

interface Deps {
  host: ProbeHost;
  /** Runs `open`. Rejects with the error of `execFile`. */
  open: (args: string[]) => Promise<unknown>;
}

const listScript = `
ObjC.import('AppKit');
function run([file]) {
  const url = $.NSURL.fileURLWithPath(file);
  const workspace = $.NSWorkspace.sharedWorkspace;
  const identify = (app) => (app.isNil() ? null : ObjC.unwrap($.NSBundle.bundleWithURL(app).bundleIdentifier));
  const apps = workspace.URLsForApplicationsToOpenURL(url).js.map((app) => ({
    identifier: identify(app),
    path: app.path.js,
    name: app.URLByDeletingPathExtension.lastPathComponent.js,
  }));
  return JSON.stringify({
    apps: apps.filter((app) => app.identifier),
    defaultAppIdentifier: identify(workspace.URLForApplicationToOpenURL(url)) || null,
  });
}`;

const listSchema = z.object({
  apps: z.array(z.object({ identifier: z.string(), path: z.string(), name: z.string() })),
  defaultAppIdentifier: z.string().nullable(),
});

/** Asks Launch Services for a file's applications. */
export class MacFileApplicationProvider implements FileApplicationProvider {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async list(file: string): Promise<ApplicationList> {
    const { host } = this.#deps;
    const output = await execFileProbe(host, 'osascript', [
      '-l',
      'JavaScript',
      '-e',
      listScript,
      file,
    ]);
    if (output === null) throw new Error('Failed to list the applications of the file');
    const { apps, defaultAppIdentifier } = listSchema.parse(JSON.parse(output));
    const withIcons = apps.map(async (app) => ({
      ...app,
      icon: toPngDataUrl(await readMacBundleIconBase64(app.path, host)),
    }));
    return { apps: await Promise.all(withIcons), defaultAppIdentifier };
  }

  async open(file: string, bundleIdentifier: string, hooks: LaunchHooks = {}): Promise<void> {
    await hooks.beforeLaunch?.();
    const launch = this.#deps.open(['-b', bundleIdentifier, file]);
    await waitForFileApplicationLauncher(launch, hooks.onUnavailable, { bundleIdentifier });
  }
}
