import { t } from '#main/lib/desktop/language.ts';
import { onEffectiveProxyChanged } from '#main/lib/network/proxy/proxy-snapshot.ts';
import { hasErrorCode } from '#shared/errors.ts';
import type { ChannelRuntimeContext } from '../framework/plugins/channel-plugin.ts';
import { assertDeliverableFile } from '../framework/media/deliverable-files.ts';
import { getWhatsAppAuth } from './account.ts';
import { getWhatsAppAddOn } from './add-on/current-add-on.ts';
import { resolveCurrentProxyAgent } from './connection/current-network.ts';
import { loadWhatsAppLibrary } from './library/load-library.ts';
import { activeLogin } from './login/active-login.ts';
import { type RuntimeDeps, WhatsAppRuntime } from './runtime.ts';

type GivenDeps = Partial<RuntimeDeps> & Pick<RuntimeDeps, 'readConfig'>;

/** Connects the account. Returns undefined, with the reason reported, if the user has to install the client first. */
export async function startWhatsAppRuntime(
  context: ChannelRuntimeContext,
  given: GivenDeps,
): Promise<WhatsAppRuntime | undefined> {
  try {
    const deps = await createRuntimeDeps(given);
    context.signal.throwIfAborted();
    return new WhatsAppRuntime(context, deps);
  } catch (error) {
    if (!hasErrorCode(error, 'WHATSAPP_ADD_ON_MISSING')) throw error;
    context.report('failed', t('channels.whatsapp.addOnMissing'), { needsUser: true });
    return undefined;
  }
}

/** Returns what the channel runs with, apart from what the caller gives. */
async function createRuntimeDeps(given: GivenDeps): Promise<RuntimeDeps> {
  return {
    auth: getWhatsAppAuth(),
    resolveProxyAgent: resolveCurrentProxyAgent,
    onProxyChanged: onEffectiveProxyChanged,
    takeEarlyMessages: () => activeLogin.current?.takeEarlyMessages() ?? [],
    assertDeliverableFile,
    ...given,
    library: given.library ?? (await loadInstalledLibrary()),
  };
}

/** Throws `WHATSAPP_ADD_ON_MISSING` if the user has not installed the client. */
export async function loadInstalledLibrary(): ReturnType<typeof loadWhatsAppLibrary> {
  return loadWhatsAppLibrary(await getWhatsAppAddOn().getEntry());
}
