import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getLatestSessionIdByChatId } from '#main/lib/data/chats/sub-chat-sessions.ts';
import { readIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { isAcpHostAcceptingConnections } from '#main/lib/device-sync/gateway/remote-access.ts';
import { findMetadataSync } from '#main/lib/device-sync/metadata/metadata-sync.ts';
import { getMachineId } from '#main/lib/observability/machine-id.ts';
import type { Page } from '#platform/shell/api.ts';

export interface FeedbackScreenshotDiagnostics {
  /** The id by which the user's other devices know the task. */
  serverSessionId?: string;
  userId: string;
  deviceId: string;
  /** Whether other devices can reach this computer's tasks. */
  remoteControlEnabled: boolean;
  /** How the data of this installation is laid out. */
  dataMode: 'v1 new' | 'v2' | 'old';
}

const pngPrefix = 'data:image/png;base64,';

/** The lines of the watermark, with the field that each shows. */
const lines = [
  ['session_id', 'sessionId'],
  ['server_session_id', 'serverSessionId'],
  ['request_set_id', 'requestSetId'],
  ['turn_id', 'turnId'],
  ['user_id', 'userId'],
  ['device_id', 'deviceId'],
  ['remote_control_enabled', 'remoteControlEnabled'],
  ['data_mode', 'dataMode'],
] as const;

type WatermarkFields = Partial<Record<(typeof lines)[number][1], unknown>>;

export function getFeedbackScreenshotDiagnostics(chatId?: string): FeedbackScreenshotDiagnostics {
  const { sdkLayout, databaseKind } = readIdentityStartupRoots() ?? {};
  const current = databaseKind === 'migration' ? 'v2' : 'old';
  const serverSessionId = chatId === undefined ? undefined : readServerSessionId(chatId);
  return {
    ...(serverSessionId && { serverSessionId }),
    userId: getAuthManagerV2().getUser()?.id ?? 'anonymous',
    deviceId: getMachineId(),
    remoteControlEnabled: isAcpHostAcceptingConnections(),
    dataMode: sdkLayout === 'legacy-v1' ? 'v1 new' : current,
  };
}

function readServerSessionId(chatId: string): string | undefined {
  try {
    return findMetadataSync()?.repository.sharedSessionPinId(chatId);
  } catch {
    // The task is archived or deleted.
    return undefined;
  }
}

/** Takes a picture of a window. It shows the ids by which support finds the task that the page has named. */
export async function captureFeedbackScreenshot(
  page: Page,
  { chatId, ...fields }: Record<string, unknown>,
): Promise<string> {
  const picture = pngPrefix + Buffer.from(await page.capture()).toString('base64');
  return applyFeedbackScreenshotWatermark(page, picture, { ...readTask(chatId), ...fields });
}

function readTask(chatId: unknown): WatermarkFields {
  if (typeof chatId !== 'string') return {};
  try {
    const { sessionId, requestSetId, turnId } = getLatestSessionIdByChatId(chatId);
    const { serverSessionId } = getFeedbackScreenshotDiagnostics(chatId);
    return { sessionId, requestSetId, turnId, serverSessionId };
  } catch {
    // The task belongs to somebody else, or is gone.
    return {};
  }
}

/** Draws the ids into the picture, in the page that it shows. Returns the picture unchanged if that fails. */
export async function applyFeedbackScreenshotWatermark(
  page: Pick<Page, 'evaluate'>,
  imageDataUrl: string,
  diagnostics: WatermarkFields,
): Promise<string> {
  const texts = buildWatermarkLines(diagnostics);
  if (texts.length === 0) return imageDataUrl;
  try {
    const result = await page.evaluate(
      `(${drawingScript})(${JSON.stringify(imageDataUrl)}, ${JSON.stringify(texts)})`,
    );
    return typeof result === 'string' && result.startsWith(pngPrefix) ? result : imageDataUrl;
  } catch {
    return imageDataUrl;
  }
}

export function buildWatermarkLines(diagnostics: WatermarkFields): string[] {
  return lines.flatMap(([label, field]) => {
    const value = diagnostics[field];
    const isFlag = field === 'remoteControlEnabled' && typeof value === 'boolean';
    return isFlag || (typeof value === 'string' && value !== '') ? [`${label}: ${value}`] : [];
  });
}

/** Runs in the page. The lines stand on a strip below the picture, so that they hide nothing. */
const drawingScript = `async (source, texts) => {
  const image = new Image();
  image.src = source;
  await image.decode();
  const size = Math.max(11, Math.round(image.width / 110));
  const canvas = document.createElement('canvas');
  const context = canvas.getContext('2d');
  const font = size + 'px monospace';
  context.font = font;
  const rows = [];
  for (const text of texts) {
    const joined = rows.length > 0 ? rows.at(-1) + '   ' + text : text;
    if (rows.length > 0 && context.measureText(joined).width < image.width - 2 * size) {
      rows[rows.length - 1] = joined;
    } else rows.push(text);
  }
  canvas.width = image.width;
  canvas.height = image.height + Math.round((rows.length * 1.5 + 1) * size);
  context.fillStyle = '#fff';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(image, 0, 0);
  context.font = font;
  context.fillStyle = '#444';
  rows.forEach((row, index) => context.fillText(row, size, image.height + (index + 1) * 1.5 * size));
  return canvas.toDataURL('image/png');
}`;
