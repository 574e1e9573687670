import path from 'node:path';
import { t } from '#main/lib/desktop/language.ts';
import type { PlatformSendAcknowledgement } from '../../delivery-commands/runtime-delivery-command.ts';
import type { DeliveryScope } from './delivery-scope.ts';
import { sendText } from './text-replies.ts';

/** Sends files of this computer. The conversation is told which of them could not be sent. */
export async function sendMediaItems(scope: DeliveryScope): Promise<PlatformSendAcknowledgement> {
  const { text, media = [] } = scope.command;
  const failed: string[] = [];
  for (const { type, path: file, fileName = path.basename(file) } of media) {
    if ((await scope.media.send(type, file, fileName)) !== 'sent') failed.push(fileName);
  }
  const notices = failed.map((name) => t('channels.media.notSent', { name }));
  const message = [text, ...notices].filter(Boolean).join('\n\n');
  const sent = message ? await sendText(scope, message) : { accepted: true };
  return sent.accepted ? { ...sent, ...reportFailedFiles(failed) } : sent;
}

/** Returns what makes an acknowledgement partial if files are missing from the message. */
export function reportFailedFiles(
  names: readonly string[],
): Pick<PlatformSendAcknowledgement, 'state' | 'error'> {
  if (names.length === 0) return {};
  return { state: 'partial', error: `Not sent: ${names.join(', ')}` };
}
