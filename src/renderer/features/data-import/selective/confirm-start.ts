import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';

/** Tells the main process that the window works. It waits for this at the first start after data was moved in place. */
export async function confirmStart(): Promise<void> {
  const { selectiveLegacyReady: report } = getDesktopApi();
  const reply = await report?.({ kind: 'begin' });
  if (reply) await report!({ kind: 'acknowledge', challenge: reply.challenge });
}
