import { openExternal } from '#renderer/platform/design/open-external.ts';
import { commandRegistry, type Command } from '#renderer/platform/workbench/commands.ts';
import { PAGE_CLIENT_NAMESPACE } from '#shared/embedded-apps/page-client.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

/** Opens a page in the browser beside the conversation. */
const IN_APP_BROWSER_OPEN = 'inAppBrowser.open' as Command<
  [request: { subChatId: string; url: string }]
>;
const localHosts: readonly string[] = ['localhost', '127.0.0.1', '[::1]'];

interface LinkContext {
  subChatId: string | undefined;
  allowLocalHttp: boolean;
  execute: (
    command: typeof IN_APP_BROWSER_OPEN,
    request: { subChatId: string; url: string },
  ) => Promise<unknown>;
}

/** Opens a link that a view has asked for beside the conversation. Throws if it may not be opened. */
export async function openLinkInSidebar(
  text: string,
  { subChatId, allowLocalHttp, execute }: LinkContext,
): Promise<void> {
  if (!subChatId || subChatId === 'default') {
    throw new Error('Sidebar links require an active session');
  }
  const url = URL.parse(text.trim());
  const isLocal = allowLocalHttp && url?.protocol === 'http:' && localHosts.includes(url.hostname);
  if (!url || !(url.protocol === 'https:' || isLocal) || url.username || url.password) {
    throw new Error('Unsupported sidebar link URL');
  }
  const result = await execute(IN_APP_BROWSER_OPEN, { subChatId, url: url.href });
  if (isRecord(result) && result.ok === true) return;
  const message = isRecord(result) && typeof result.message === 'string' ? result.message : '';
  throw new Error(message || 'Sidebar browser is unavailable');
}

/** Opens a view's link in the browser. Returns false unless the user has just clicked there and it is a web address. */
export async function openViewLink(text: string, isUserAction: boolean): Promise<boolean> {
  const url = URL.parse(text);
  const isAllowed = isUserAction && /^https?:$/.test(url?.protocol ?? '');
  if (url && isAllowed) await openExternal(url.href);
  return isAllowed;
}

interface ClientCall {
  subChatId: string;
  /** Whether the user has just clicked in the view. */
  isUserAction: boolean;
  answer: (message: object) => void;
}

/** Carries out a call of the document's `nuvikwork` object. Other messages are ignored. */
export async function answerPageClient(
  data: Record<string, unknown>,
  { subChatId, isUserAction, answer }: ClientCall,
): Promise<void> {
  const isClient = data.namespace === PAGE_CLIENT_NAMESPACE;
  const [first] = Array.isArray(data.arguments) ? (data.arguments as unknown[]) : [data.url];
  const url = typeof first === 'string' ? first : '';
  if (isClient && data.name === 'openLink') {
    await openViewLink(url, isUserAction);
    return;
  }
  const isCall = isClient && data.name === 'openLinkInSidebar';
  const isOlderCall = data.type === '__openUrlInSidebar';
  if (!isCall && !isOlderCall) return;
  const reply = (result: object): void => {
    if (isCall) answer({ namespace: PAGE_CLIENT_NAMESPACE, id: data.id, ...result });
  };
  try {
    // An address can carry data out of the view.
    if (!isUserAction) throw new Error('Sidebar links require a click');
    await openLinkInSidebar(url, {
      subChatId,
      allowLocalHttp: false,
      execute: async (command, request) => {
        if (!commandRegistry.has(command)) return undefined;
        await commandRegistry.execute(command, request);
        return { ok: true };
      },
    });
    reply({});
  } catch (error) {
    reply({ error: errorMessage(error) });
  }
}
