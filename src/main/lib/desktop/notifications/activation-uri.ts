import { buildValues } from '#shared/build-values.ts';

export interface NotificationRequest {
  title: string;
  /** May be empty. */
  body: string;
  silent: boolean;
  chatId?: string;
  subChatId?: string;
  requestId?: string;
  /** Names what a click opens. */
  taskActivationId?: string;
}

const defaultScheme = buildValues.deepLinkScheme || 'nuvikwork';

/** Returns the address that a click on the notification opens. */
export function buildNotificationActivationUri(
  { taskActivationId, chatId, subChatId, requestId }: NotificationRequest,
  activationId?: string,
  scheme = defaultScheme,
): string {
  const address = `${scheme}://notification-click`;
  if (taskActivationId) {
    return `${address}?taskActivationId=${encodeURIComponent(taskActivationId)}`;
  }
  const given = Object.entries({ chatId, subChatId, requestId, activationId }).filter(
    (entry): entry is [string, string] => Boolean(entry[1]),
  );
  return given.length === 0 ? address : `${address}?${new URLSearchParams(given)}`;
}

/** Returns the document from which Windows builds a notification. */
export function buildWindowsToastXml(
  request: NotificationRequest,
  platform: NodeJS.Platform = process.platform,
  scheme = defaultScheme,
): string | undefined {
  if (platform !== 'win32') return undefined;
  const uri = escapeXml(buildNotificationActivationUri(request, undefined, scheme));
  const texts = [request.title, ...(request.body === '' ? [] : [request.body])];
  return [
    `<toast launch="${uri}" activationType="protocol">`,
    '<visual><binding template="ToastGeneric">',
    ...texts.map((text) => `<text>${escapeXml(text)}</text>`),
    '</binding></visual>',
    request.silent ? '<audio silent="true"/>' : '',
    '</toast>',
  ].join('');
}

const entities: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&apos;',
};

function escapeXml(text: string): string {
  // XML has no notation for control characters, and one of them would void the whole document.
  return text
    .replaceAll(/(?![\t\n\r])\p{Cc}/gu, '')
    .replaceAll(/[&<>"']/g, (character) => entities[character]!);
}
