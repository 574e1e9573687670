import { isHarmony } from '#main/lib/system/entry-names.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { startAppleConnectors } from './apple/start.ts';

/** Runs the connectors to what the operating system brings along. */
export async function startSystemConnectors(): Promise<Dispose> {
  const disposals = [startAppleConnectors()];
  if (isHarmony()) {
    const { startHarmonyBrowserAgent } = await import('./system-browser-agent/start.ts');
    disposals.push(startHarmonyBrowserAgent());
  }
  return () => disposeAll(disposals);
}
