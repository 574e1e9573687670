import path from 'node:path';
import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import { cutLine, fitsCard } from '#shared/chat-session/show-approval.ts';
import { isRecord } from '#shared/json.ts';
import { compareLines } from '#shared/messages/compare-lines.ts';
import { createTranslator, type TextKey, type Translator } from '#shared/locale/translate.ts';
import type { ToolDisplay } from '#shared/mcp/tool-display.ts';
import { titleOfTool } from '#shared/mcp/tool-title.ts';
import { findAccountServices } from './account-commands.ts';
import { changesNoFile, readCommandEffect } from './command-effect.ts';
import { describeDeletion } from './describe-deletion.ts';
import type { DocumentCommand } from './documents/document-command.ts';
import { previewDocument } from './documents/document-preview.ts';
import { showWithScripts } from './named-scripts.ts';
import type { PolicyVerdict } from './policy/policy-rules.ts';
import { listFolder, nameFile, nameFolder } from './place-names.ts';
import { readReplacedFile } from './replaced-file.ts';
import { describeTaskMessage, taskMessageToolName } from './task-message.ts';
import type { ToolAction } from './tool-action.ts';
import { sendsData } from './web-form.ts';

export interface ApprovalFacts {
  action: ToolAction;
  input: Record<string, unknown>;
  /** What the agent says about a tool's call. A command's input holds that. */
  reason?: string;
  /** To whom a tool's call goes, if its input does not say so. */
  recipient?: string;
  /** How the tool wants its call to be shown. */
  display?: ToolDisplay;
  taskDirectory: string;
  /** Names who asks, if that is not the agent. */
  requester?: string;
  /** The assignment of the sub-agent that asks. Undefined for the main agent. */
  subAgentTask?: string;
  /** The policy rule that requires approval, if any. */
  verdict?: Pick<PolicyVerdict, 'justification'>;
  /** Set for an unconfined command: the texts of the task's scripts that it runs, by name. */
  scripts?: Readonly<Record<string, string>>;
  /** The number of identical calls in a row once that exceeds the limit, otherwise 0. */
  repetitions?: number;
}

type ActionOf<Kind> = ToolAction & { kind: Kind };

const webAddress = /\b(?:https?|wss?|ftps?|sftp|ssh|git):\/\/(?:[^\s/'"@]*@)?([^\s/'"`;|&)]+)/gi;

type Detail = NonNullable<ApprovalDescription['details']>[number];

/** A longer argument is only shown among the others, and a longer assignment of a sub-agent is cut. */
const maxAboutLength = 100;

/** Describes a tool call for the user: what will change, where, and what "Approve for this task" covers. */
export async function describeApproval(
  language: string,
  facts: ApprovalFacts,
): Promise<ApprovalDescription> {
  const { requester, subAgentTask, verdict, repetitions = 0 } = facts;
  const t = createTranslator(language);
  const subAgent =
    subAgentTask && t('permissions.subAgent', { task: cutLine(subAgentTask, maxAboutLength) });
  return {
    requester: [requester, subAgent].filter(Boolean).join(' · ') || undefined,
    warning:
      repetitions > 0
        ? t('permissions.repeatedCall', { count: repetitions })
        : verdict?.justification[language.startsWith('zh') ? 'zh-Hans' : 'en'],
    ...(await describeAction(facts, t)),
  };
}

async function describeAction(facts: ApprovalFacts, t: Translator): Promise<ApprovalDescription> {
  const { action, input, taskDirectory } = facts;
  switch (action.kind) {
    case 'command':
      return describeCommand(action, facts, t);
    case 'file-change':
      return describeFileChange(action, facts, t);
    case 'file-read':
      return {
        title: t('permissions.fileRead'),
        subject: nameFile(action.path, taskDirectory),
      };
    case 'folder-search':
      return {
        title: t('permissions.folderSearch'),
        subject: nameFile(action.path, taskDirectory),
      };
    case 'deletion':
      return describeDeletion(action.paths, taskDirectory, t);
    case 'web-page':
      return {
        // The address can begin with the name of another site, as "https://known.example@other.example" does.
        title: t(sendsData(action.url) ? 'permissions.webForm' : 'permissions.webPage', {
          site: new URL(action.url).host,
        }),
        subject: action.url,
      };
    case 'tool':
      return action.name === taskMessageToolName && action.connector === undefined
        ? describeTaskMessage(input, t)
        : describeToolCall(action, facts, t);
  }
}

async function describeCommand(
  action: ActionOf<'command'>,
  facts: ApprovalFacts,
  t: Translator,
): Promise<ApprovalDescription> {
  const { command, directory, documents } = action;
  const { input, taskDirectory } = facts;
  // A call can also change what one before it creates.
  const written = documents.filter(({ effect, content }) => effect !== 'none' || content.input);
  const [document] = written;
  if (written.length > 1) return describeDocuments(written, facts, t);
  if (document && document.effect !== 'none') {
    return describeDocument(document, document.effect, facts, t);
  }
  const [reason] = [input.justification, input.description].flatMap((words) =>
    typeof words === 'string' && words.trim() !== '' ? words.trim() : [],
  );
  const subject = facts.scripts ? showWithScripts(command, facts.scripts, t) : command;
  const details = {
    subject,
    details: [...listFolder(directory, taskDirectory, t), ...listAddresses(subject, t)],
    reason,
  };
  const effect = action.usesReplacedPrograms
    ? undefined
    : await readCommandEffect(command, directory);
  if (effect) {
    const values = describeFile(effect.path, taskDirectory, t);
    return {
      ...details,
      title: t(`permissions.${effect.kind}`, values),
      summary: t(`permissions.${effect.kind}.summary`, values),
    };
  }
  const accounts = findAccountServices(command).map((service) =>
    t('permissions.command.account', { service }),
  );
  const summary = [describeReach(action, taskDirectory, t), ...accounts].join(' ');
  return { ...details, title: t('permissions.command'), summary };
}

/** Says which files a command can change, and where it can send them. */
function describeReach(
  { command, directory, environment, usesReplacedPrograms, sites = [] }: ActionOf<'command'>,
  taskDirectory: string,
  t: Translator,
): string {
  if (!usesReplacedPrograms && changesNoFile(command)) return t('permissions.command.reads');
  if (environment !== 'local') {
    const confined = t('permissions.command.confined');
    if (sites.length === 0) return confined;
    return `${confined} ${t('permissions.command.sites', { sites: sites.join(', ') })}`;
  }
  const folder = describeFolder(directory, taskDirectory, t);
  return t('permissions.command.summary', { folder });
}

/** Names the websites in a long command, where they may stand out of sight. */
function listAddresses(command: string, t: Translator): Detail[] {
  if (fitsCard(command)) return [];
  const hosts = new Set(Array.from(command.matchAll(webAddress), ([, host = '']) => host));
  return hosts.size === 0
    ? []
    : [{ name: t('permissions.websites'), value: Array.from(hosts).join(', ') }];
}

async function describeFileChange(
  action: ActionOf<'file-change' | 'file-read'>,
  facts: ApprovalFacts,
  t: Translator,
): Promise<ApprovalDescription> {
  const { input, taskDirectory } = facts;
  const isEdit = 'old_string' in input;
  const replaced = isEdit ? undefined : await readReplacedFile(action.path);
  const kind = isEdit ? 'editFile' : replaced ? 'replaceFile' : 'createFile';
  const values = describeFile(action.path, taskDirectory, t);
  let variant: 'editFile.everywhere' | 'replaceFile.notCompared' | undefined;
  if (isEdit && input.replace_all === true) variant = 'editFile.everywhere';
  if (replaced && replaced.text === undefined) variant = 'replaceFile.notCompared';
  const before = isEdit ? String(input.old_string) : (replaced?.text ?? '');
  const after = String(isEdit ? input.new_string : input.content);
  return {
    title: t(`permissions.${kind}`, values),
    summary: t(variant ? `permissions.${variant}` : `permissions.${kind}.summary`, values),
    ...describeChange(before, after),
    details: [{ name: t('permissions.file'), value: nameFile(action.path, taskDirectory) }],
  };
}

function describeDocument(
  { path: file, content }: DocumentCommand,
  effect: Exclude<DocumentCommand['effect'], 'none'>,
  facts: ApprovalFacts,
  t: Translator,
): ApprovalDescription {
  const { taskDirectory } = facts;
  const values = describeFile(file, taskDirectory, t);
  const parent = path.dirname(file);
  const name = path.basename(file);
  const preview = previewDocument(content, t);
  // The folder that was generated for a task has a name that means nothing to the user.
  const title =
    nameFolder(parent, taskDirectory) === undefined
      ? t(`permissions.${effect}Document`, { name })
      : t(`permissions.${effect}Document.inFolder`, { name, folder: path.basename(parent) });
  return {
    icon: 'file',
    title,
    summary: t(`permissions.${effect}Document.summary`, values),
    ...('content' in preview
      ? { subject: preview.content, form: 'document' }
      : { subject: showChanges(preview.changes), form: 'change' }),
    details: [{ name: t('permissions.file'), value: nameFile(file, taskDirectory) }],
  };
}

/** Shows what changes in each of several documents below its name. */
function describeDocuments(
  documents: readonly DocumentCommand[],
  { taskDirectory }: ApprovalFacts,
  t: Translator,
): ApprovalDescription {
  const changes = documents.map(({ path: file, content }) => {
    const preview = previewDocument(content, t);
    const changes =
      'content' in preview ? [{ before: '', after: preview.content }] : preview.changes;
    return ` ${nameFile(file, taskDirectory)}\n${showChanges(changes)}`;
  });
  const count = new Set(documents.map(({ path: file }) => file)).size;
  return {
    icon: 'file',
    title: t('permissions.documents', { count }),
    summary: t('permissions.documents.summary'),
    subject: changes.join('\n\n'),
    form: 'change',
  };
}

const showChanges = (changes: { before: string; after: string }[]): string =>
  changes.map(({ before, after }) => compareLines(before, after).join('\n')).join('\n\n');

/** Shows the lines that change, or the whole text if nothing was there before. */
export function describeChange(
  before: string,
  after: string,
): Pick<ApprovalDescription, 'subject' | 'form'> {
  if (before === '') return { subject: after };
  return { subject: compareLines(before, after).join('\n'), form: 'change' };
}

function describeFile(file: string, taskDirectory: string, t: Translator) {
  return {
    name: path.basename(file),
    folder: describeFolder(path.dirname(file), taskDirectory, t),
  };
}

function describeFolder(directory: string, taskDirectory: string, t: Translator): string {
  const name = nameFolder(directory, taskDirectory);
  if (name === undefined) return t('permissions.taskFolder');
  if (name === '~') return t('permissions.homeFolder');
  return name.startsWith('~') || path.isAbsolute(name)
    ? name
    : t('permissions.subfolder', { name });
}

export function describeCoveredFolder(
  folder: string,
  taskDirectory: string,
  t: Translator,
): string {
  return folder === taskDirectory
    ? t('permissions.taskFolder')
    : describeFolder(folder, taskDirectory, t);
}

function describeToolCall(
  { name, connector }: ActionOf<'tool'>,
  facts: ApprovalFacts,
  t: Translator,
): ApprovalDescription {
  const { input, reason, recipient, display } = facts;
  const key = `chat.step.${display?.action}.request`;
  const tool = display?.title ?? (titleOfTool(name) || name);
  const named =
    connector === undefined
      ? t('permissions.tool', { tool })
      : t('permissions.connectorTool', { tool, connector });
  const isOwn = display?.action !== undefined && t.has(key);
  const about = isOwn ? display.subject : undefined;
  const [first, ...others] = Object.values(input);
  return {
    icon: display?.icon,
    title: isOwn ? t(key as TextKey) : named,
    // Among several arguments, this is the one that matters most. It can also name what an argument only identifies.
    summary:
      about && about.length <= maxAboutLength && (others.length > 0 || about !== first)
        ? about
        : undefined,
    subject: describeInput(input),
    details: recipient ? [{ name: t('accounts.confirm.recipients'), value: recipient }] : undefined,
    reason,
  };
}

/** Deeper values are shown as JSON. */
const maxDepth = 3;

/** Lists every argument with its name. A value's further lines are indented, so that none looks like an argument. */
function describeInput(input: Record<string, unknown>, depth = 0): string {
  const indent = '  '.repeat(depth);
  return Object.entries(input)
    .map(([name, value]) => {
      const label = `${indent}${nameArgument(name)}:`;
      if (depth < maxDepth && isRecord(value) && Object.keys(value).length > 0) {
        return `${label}\n${describeInput(value, depth + 1)}`;
      }
      if (depth < maxDepth && isListOfRecords(value)) {
        const items = value.map((item) => describeInput(item, depth + 2));
        return [
          label,
          ...items.map((item) => `${indent}  - ${item.slice(indent.length + 4)}`),
        ].join('\n');
      }
      if (depth < maxDepth && isListOfValues(value)) {
        const items = value.map((item) => String(item).replaceAll('\n', `\n${indent}    `));
        return [label, ...items.map((item) => `${indent}  - ${item}`)].join('\n');
      }
      const text = typeof value === 'string' ? value : JSON.stringify(value, null, 2);
      return `${label} ${text?.replaceAll('\n', `\n${indent}  `)}`;
    })
    .join('\n');
}

const isListOfRecords = (value: unknown): value is Record<string, unknown>[] =>
  Array.isArray(value) &&
  value.length > 0 &&
  value.every((item) => isRecord(item) && Object.keys(item).length > 0);

const isListOfValues = (value: unknown): value is (string | number | boolean)[] =>
  Array.isArray(value) &&
  value.length > 0 &&
  value.every((item) => ['string', 'number', 'boolean'].includes(typeof item));

/** Turns "max_results" into "Max results". A name that could look like other arguments is put into quotation marks. */
function nameArgument(name: string): string {
  if (!/^[\p{L}\p{M}\p{N} _.$/-]+$/u.test(name)) return JSON.stringify(name);
  if (!/^[a-z]+(?:_[a-z\d]+)*$/.test(name)) return name;
  return name.charAt(0).toUpperCase() + name.slice(1).replaceAll('_', ' ');
}
