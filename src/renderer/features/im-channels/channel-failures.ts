import { type FailureTexts, failureText } from '#renderer/platform/design/failure-text.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';

/** What the codes of failed channel operations mean to the user. */
export const channelFailures: FailureTexts = {
  IM_CHANNEL_FEATURE_DISABLED: 'channels.gone',
  MSTEAMS_FEATURE_DISABLED: 'channels.gone',
  IDENTITY_CHANNEL_CONFIG_STALE: 'channels.settingsChanged',
  IDENTITY_CHANNEL_PENDING_STALE: 'channels.pendingPairing.changed',
  FEISHU_SECRET_MISSING: 'channels.secretMissing',
  TAMBLO_SECRET_MISSING: 'channels.secretMissing',
  WECOM_BOT_SECRET_MISSING: 'channels.secretMissing',
  TAMBLO_ENDPOINTS_INCOMPLETE: 'channels.noServers',
  TAMBLO_PRE_ENDPOINTS_INCOMPLETE: 'channels.noServers',
  TAMBLO_SERVERS_UNKNOWN: 'channels.noServers',
  WECOM_BOT_URL_INVALID: 'channels.wecomBotDialog.wsUrlInvalid',
};

/** Returns the text of a known failure, and otherwise the one that fits the operation. */
export function channelFailureText(error: unknown, fallback: LabelKey): string {
  return failureText(error, channelFailures, fallback);
}
