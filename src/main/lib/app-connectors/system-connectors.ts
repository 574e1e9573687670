import { isHarmony } from '#main/lib/system/entry-names.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { startAppleConnectors } from './apple/start.ts';
import { startSelfControl } from './self-control/start.ts';

/** Runs the connectors to what the operating system brings along, and to the application itself. */
export async function startSystemConnectors(): Promise<Dispose> {
  const disposals = [startAppleConnectors(), startSelfControl()];
  if (isHarmony()) {
    const { startHarmonyBrowserAgent } = await import('./system-browser-agent/start.ts');
    disposals.push(startHarmonyBrowserAgent());
  }
  return () => disposeAll(disposals);
}
