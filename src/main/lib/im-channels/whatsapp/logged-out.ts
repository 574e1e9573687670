import { t } from '#main/lib/desktop/language.ts';
import { isRecord } from '#shared/json.ts';
import type {
  ChannelConfig,
  ChannelRuntimeContext,
  RunningChannel,
} from '../framework/plugins/channel-plugin.ts';
import type { WhatsAppAuth } from './auth/auth-state.ts';

interface Deps {
  auth: Pick<WhatsAppAuth, 'clearAuthData'>;
  authDir: string;
  /** Returns the channel's stored settings. */
  readConfig: () => ChannelConfig | undefined;
}

/** Turns the channel off, because the user has removed this computer from the account's linked devices. */
export async function handleLoggedOut(
  context: ChannelRuntimeContext,
  session: RunningChannel,
  deps: Deps,
): Promise<void> {
  context.log.warn('WhatsApp session logged out, disabling channel');
  const stored: unknown = context.run(() => deps.readConfig());
  await context.saveConfig({ ...(isRecord(stored) ? stored : context.config), enabled: false });
  await session.stop('logged-out');
  await deps.auth.clearAuthData(deps.authDir, (work) => context.whenActive(work));
  context.report('failed', t('channels.whatsapp.loggedOut'), { needsUser: true });
}
