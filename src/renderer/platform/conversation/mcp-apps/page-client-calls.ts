import { confirm } from '#renderer/platform/design/confirm.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { PAGE_CLIENT_NAMESPACE } from '#shared/embedded-apps/page-client.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';

interface LinkContext {
  subChatId: string | undefined;
  /** Whether links may lead to the servers of this computer. */
  allowLocalHttp: boolean;
  execute: (command: typeof RENDERER_COMMANDS.SITE_OPEN, url: string) => Promise<unknown>;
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
  const isAllowed =
    url && isLoopbackHost(url.hostname)
      ? allowLocalHttp && /^https?:$/.test(url.protocol)
      : url?.protocol === 'https:';
  if (!url || !isAllowed || url.username || url.password) {
    throw new Error('Unsupported sidebar link URL');
  }
  const result = await execute(RENDERER_COMMANDS.SITE_OPEN, url.href);
  if (isRecord(result) && result.ok === true) return;
  const message = isRecord(result) && typeof result.message === 'string' ? result.message : '';
  throw new Error(message || 'Sidebar browser is unavailable');
}

/** A click counts for five seconds, in which a view could open hundreds of pages. */
const nextPageMs = 1000;
/** The click on "Cancel" counts too. A view could otherwise ask again and again, and never let the user go. */
const nextQuestionMs = 5000;

/** Lets views open one page at a time. */
class LinkGate {
  #opensAgainAt = 0;

  /** Returns false without calling `open` if it is too early. `open` returns whether it has opened a page. */
  async run(open: () => Promise<boolean>): Promise<boolean> {
    if (performance.now() < this.#opensAgainAt) return false;
    this.#opensAgainAt = Infinity;
    let pauseMs = 0;
    try {
      const hasOpened = await open();
      pauseMs = hasOpened ? nextPageMs : nextQuestionMs;
      return hasOpened;
    } finally {
      this.#opensAgainAt = performance.now() + pauseMs;
    }
  }
}

const browserGate = new LinkGate();
const sidebarGate = new LinkGate();

/** Opens a view's link in the browser. Returns false unless the user has just clicked there and it is a web address. */
export async function openViewLink(text: string, isUserAction: boolean): Promise<boolean> {
  const url = URL.parse(text);
  if (!url || !isUserAction || !/^https?:$/.test(url.protocol)) return false;
  return browserGate.run(async () => {
    // Servers of this computer can obey a mere visit, and a click says nothing about the address.
    const question = {
      title: t('markdown.localAddress'),
      text: url.href,
      action: t('markdown.openAddress'),
      isUnexpected: true,
    };
    if (isLoopbackHost(url.hostname) && !(await confirm(question))) return false;
    await openExternal(url.href);
    return true;
  });
}

interface ClientCall {
  subChatId: string | undefined;
  /** Whether the user has just clicked in the view. */
  isUserAction: boolean;
  answer: (message: object) => void;
  /** Hands a message to the code that published the view. */
  sendMessage?: (type: string, data: unknown) => Promise<unknown>;
}

/** Carries out a call of the document's `nuvikwork` object. Other messages are ignored. */
export async function answerPageClient(
  data: Record<string, unknown>,
  { subChatId, isUserAction, answer, sendMessage }: ClientCall,
): Promise<void> {
  const isClient = data.namespace === PAGE_CLIENT_NAMESPACE;
  const [first] = Array.isArray(data.arguments) ? (data.arguments as unknown[]) : [data.url];
  const url = typeof first === 'string' ? first : '';
  if (isClient && data.name === 'openLink') {
    await openViewLink(url, isUserAction);
    return;
  }
  const replyTo = (result: object): void =>
    answer({ namespace: PAGE_CLIENT_NAMESPACE, id: data.id, ...result });
  if (isClient && data.name === 'sendAppMessage' && sendMessage) {
    const [type, content] = Array.isArray(data.arguments) ? (data.arguments as unknown[]) : [];
    try {
      replyTo({ value: await sendMessage(String(type), content) });
    } catch (error) {
      replyTo({ error: errorMessage(error) });
    }
    return;
  }
  const isCall = isClient && data.name === 'openLinkInSidebar';
  const isOlderCall = data.type === '__openUrlInSidebar';
  if (!isCall && !isOlderCall) return;
  const reply = (result: object): void => {
    if (isCall) replyTo(result);
  };
  try {
    // An address can carry data out of the view.
    const isOpened =
      isUserAction &&
      (await sidebarGate.run(async () => {
        await openLinkInSidebar(url, {
          subChatId,
          allowLocalHttp: false,
          execute: async (command, address) => {
            if (!commandRegistry.has(command)) return undefined;
            await commandRegistry.execute(command, address);
            return { ok: true };
          },
        });
        return true;
      }));
    if (!isOpened) throw new Error('Sidebar links require a click');
    reply({});
  } catch (error) {
    reply({ error: errorMessage(error) });
  }
}
