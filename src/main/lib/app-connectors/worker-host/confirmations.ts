import { isDeepStrictEqual } from 'node:util';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getSubChatSessionInfo } from '#main/lib/data/session-history/sub-chat-session-info.ts';
import type {
  ToolConfirmationHandler,
  ToolConfirmationRegistry,
} from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import { resolveJudgedPath } from '#platform/system/judged-path.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import {
  type ConnectorTool,
  needsConfirmation,
  type SubConnectorTools,
} from '#shared/app-connectors/connector-tools.ts';
import { type CallDescription, workerTools } from '#shared/app-connectors/worker-protocol.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { Translator } from '#shared/locale/translate.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { trimText } from '#shared/trim-text.ts';
import type { WorkerProvider } from './worker-provider.ts';

export interface ConfirmationDeps {
  registry: Pick<ToolConfirmationRegistry, 'register' | 'unregister'>;
  provider: Pick<WorkerProvider, 'callInternalTool' | 'ensureReady' | 'isRegistered'>;
  /** The connector's name in the pool. */
  name: string;
  label: string;
  t: Translator;
  /** Throws unless the conversation's agent may use the file. A sandboxed one may have to ask the user first. */
  authorizeFile: (request: FileRequest) => Promise<void>;
}

export interface FileRequest {
  chatId: string;
  subChatId: string;
  /** The task's folder, if it has one of the user's. */
  cwd: string | null;
  filePath: string;
  operation: 'read' | 'write';
  signal: AbortSignal;
}

/** Makes the application ask before a connector tells other people something, deletes, shares or sends a local file. */
export function registerConfirmations(
  subConnectors: SubConnectorTools,
  deps: ConfirmationDeps,
): Dispose {
  const tools = Object.values(subConnectors)
    .flatMap((group) => Object.entries(group))
    .filter(([, tool]) => needsConfirmation(tool) || tool.localFiles || tool.localTargets);
  // With the full name, another connector's tool of the same name keeps its ordinary approval.
  const toKey = (tool: string): string => `${builtinToolPrefix}${deps.name}__${tool}`;
  for (const [name, tool] of tools) {
    const handler = createHandler(name, tool, deps);
    deps.registry.register(toKey(name), handler, {
      allowsParallelCalls: true,
      isAnswerableInChat: true,
    });
  }
  return () => tools.forEach(([name]) => deps.registry.unregister(toKey(name)));
}

function createHandler(
  name: string,
  tool: ConnectorTool,
  { provider, label, t, authorizeFile }: ConfirmationDeps,
): ToolConfirmationHandler {
  return async (given, { subChatId, ask, describe: explain, signal, replaceInput }) => {
    const { localTargets = [], localFiles = [], isEditWithoutRecipients: canEdit = false } = tool;
    const input = await withJudgedPaths(given, [...localTargets, ...localFiles]);
    // The worker opens the paths that are checked and shown here, not those that the agent has named.
    replaceInput(input);
    const targets = listFiles(input, localTargets);
    const sources = listFiles(input, localFiles);
    const files = [...sources, ...targets];
    const { chatId = '', cwd = null } = getSubChatSessionInfo(subChatId) ?? {};
    for (const filePath of files) {
      const operation = sources.includes(filePath) ? 'read' : 'write';
      const request = { chatId, subChatId, cwd, filePath, operation, signal } as const;
      try {
        await authorizeFile(request);
      } catch {
        return false;
      }
    }
    const isFree = input.if_exists !== 'replace' && targets.every((file) => isOwnFile(cwd, file));
    if (tool.effect === 'read' && isFree) return true;
    const scope = requireChatIdentityScope();
    const describe = async () => {
      // The worker may have ended with the call before.
      if (provider.isRegistered(scope)) await provider.ensureReady(scope);
      const described: CallDescription & { success?: boolean } = await provider.callInternalTool(
        workerTools.DESCRIBE_CALL,
        { tool: name, arguments: input },
        { signal },
      );
      const { recipients = [], titles = [], content, attachments = [], success } = described;
      const { readers, place, calendar = '', answered } = described;
      const isEdit = tool.effect === 'edit' || (canEdit && recipients.length === 0);
      // A worker that does not say who can read the place could not find out.
      const isPrivate = isEdit && readers?.length === 0 && files.length === 0;
      const others = readers ?? (isEdit ? [t('accounts.confirm.unknownReaders')] : []);
      const text = [...titles, content && `\n${content}`].filter(Boolean).join('\n').trim();
      const details = [
        { name: t('accounts.confirm.recipients'), value: recipients.join(', ') },
        { name: t('accounts.confirm.calendar'), value: calendar },
        { name: t('accounts.confirm.readers'), value: others.join(', ') },
        { name: t('accounts.confirm.attachments'), value: attachments.join(', ') },
        { name: t('accounts.confirm.files'), value: files.join(', ') },
      ].filter(({ value }) => value !== '');
      const subject = text || (details.length > 0 ? '' : JSON.stringify(input, null, 2));
      const isSeen = isEdit && others.length > 0;
      const effect = isSeen ? 'edit' : isEdit || tool.effect === 'read' ? 'write' : tool.effect;
      const people = (answered === undefined ? recipients : [answered]).map(nameOf).join(', ');
      const draft = answered === undefined ? 'draft' : 'draftReply';
      const isDraft = effect === 'write' && name.includes('draft') && people !== '';
      const title = isDraft
        ? t(`accounts.confirm.${draft}`, { people })
        : t(`accounts.confirm.${effect}`, { service: label });
      const isRepeatable = isEdit && readers && place !== undefined && files.length === 0;
      const coverage = isRepeatable
        ? JSON.stringify([label, place, readers.toSorted()])
        : undefined;
      const taskCoverage = coverage && t('accounts.confirm.editCoverage');
      const shown = { title, subject, form: 'message' as const, details, taskCoverage };
      return { shown, coverage, isPrivate, failed: success === false };
    };
    // The ordinary approval, if it asks at all, says the same.
    if (name.includes('draft')) explain?.(async () => (await describe()).shown);
    if (files.length === 0 && !needsConfirmation(tool)) return 'ordinary';
    for (let { shown, coverage, isPrivate } = await describe(); ;) {
      if (isPrivate) return 'ordinary';
      if (!(await ask({ surfaceDetails: shown, coverage }))) return false;
      // A draft or an event may have changed while the question was open.
      const current = await describe();
      if (current.failed || isDeepStrictEqual(current.shown, shown)) return true;
      ({ shown, coverage, isPrivate } = current);
    }
  };
}

/** Returns "Tom Behrens" for "Tom Behrens <tom@example.com>". */
function nameOf(address: string): string {
  return trimText(address.split('<', 1)[0]!, /["\s]/) || address;
}

/**
 * The task's own folder is the agent's to write in, and any other place is the user's. So are hidden files, which other
 * programs may run.
 */
function isOwnFile(folder: string | null, file: string): boolean {
  return !!folder && isPathInside(folder, file) && !/[\\/]\./.test(file.slice(folder.length));
}

/** Returns the input with the real paths of the files that the arguments name. */
async function withJudgedPaths(
  input: Record<string, unknown>,
  argumentNames: readonly string[],
): Promise<Record<string, unknown>> {
  const toReal = (file: unknown) => (typeof file === 'string' ? resolveJudgedPath(file) : file);
  const resolved = argumentNames
    .filter((name) => input[name] !== undefined)
    .map(async (name) => {
      const value = input[name];
      return [name, await (Array.isArray(value) ? Promise.all(value.map(toReal)) : toReal(value))];
    });
  return { ...input, ...Object.fromEntries(await Promise.all(resolved)) };
}

function listFiles(input: Record<string, unknown>, argumentNames: readonly string[]): string[] {
  return argumentNames
    .flatMap((argument) => input[argument])
    .filter((file): file is string => typeof file === 'string');
}
