import path from 'node:path';
import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import { isRecord } from '#shared/json.ts';
import { createTranslator, type Translator } from '#shared/locale/translate.ts';
import { builtinToolTitles } from './builtin-tool-titles.ts';
import { readCommandEffect } from './command-effect.ts';
import type { PolicyVerdict } from './policy/policy-rules.ts';
import { nameFile, nameFolder } from './place-names.ts';
import { readReplacedFile } from './replaced-file.ts';
import type { ToolAction } from './tool-action.ts';

const hidden = /[\p{Cc}\u00ad\u061c\u200b\u200e\u200f\u2028-\u202e\u2060-\u2069\ufeff]/gu;

export interface ApprovalFacts {
  action: ToolAction;
  input: Record<string, unknown>;
  taskDirectory: string;
  /** The assignment of the sub-agent that asks. Undefined for the main agent. */
  subAgentTask?: string;
  /** The policy rule that requires approval, if any. */
  verdict?: Pick<PolicyVerdict, 'justification'>;
  /** The number of identical calls in a row once that exceeds the limit, otherwise 0. */
  repetitions?: number;
}

type ActionOf<Kind> = ToolAction & { kind: Kind };

/** A longer description by the model is shown below the title. */
const maxTitleLength = 100;

/** Describes a tool call for the user: what will change, where, and what "Approve for this task" covers. */
export async function describeApproval(
  language: string,
  facts: ApprovalFacts,
): Promise<ApprovalDescription> {
  const { subAgentTask, verdict, repetitions = 0 } = facts;
  const t = createTranslator(language);
  return showHidden({
    requester:
      subAgentTask === undefined ? undefined : t('permissions.subAgent', { task: subAgentTask }),
    warning:
      repetitions > 0
        ? t('permissions.repeatedCall', { count: repetitions })
        : verdict?.justification[language.startsWith('zh') ? 'zh-Hans' : 'en'],
    ...(await describeAction(facts, t)),
  });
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
        taskCoverage: t('permissions.fileReadCoverage', {
          folder: describeCoveredFolder(action.folder, taskDirectory, t),
        }),
      };
    case 'folder-search':
      return {
        title: t('permissions.folderSearch'),
        subject: nameFile(action.path, taskDirectory),
        taskCoverage: t('permissions.folderSearchCoverage'),
      };
    case 'deletion':
      return {
        title: t('permissions.deletion'),
        summary: t('permissions.deletion.summary'),
        subject: action.paths.map((file) => nameFile(file, taskDirectory)).join('\n'),
        directory: nameFolder(taskDirectory, taskDirectory),
      };
    case 'web-page':
      return {
        title: t('permissions.webPage'),
        subject: action.url,
        taskCoverage: t('permissions.webPageCoverage', { site: new URL(action.url).host }),
      };
    case 'tool': {
      const { name: tool, connector } = action;
      return {
        title:
          connector === undefined
            ? describeBuiltinTool(tool, t)
            : t('permissions.connectorTool', { tool, connector }),
        subject: describeInput(input),
        taskCoverage: t('permissions.toolCoverage'),
      };
    }
  }
}

async function describeCommand(
  { command, directory }: ActionOf<'command'>,
  { input, taskDirectory }: ApprovalFacts,
  t: Translator,
): Promise<ApprovalDescription> {
  const reason = (typeof input.description === 'string' && input.description.trim()) || undefined;
  const details = {
    subject: command,
    directory: nameFolder(directory, taskDirectory),
    reason,
    taskCoverage: t('permissions.commandCoverage'),
  };
  const effect = await readCommandEffect(command, directory);
  if (effect) {
    const values = describeFile(effect.path, taskDirectory, t);
    return {
      ...details,
      title: t(`permissions.${effect.kind}`, values),
      summary: t(`permissions.${effect.kind}.summary`, values),
    };
  }
  const folder = describeFolder(directory, taskDirectory, t);
  const summary = t('permissions.command.summary', { folder });
  const isTitle = reason !== undefined && reason.length <= maxTitleLength && !reason.includes('\n');
  // The model's description is only a claim, so the summary says whose words the title holds.
  return isTitle
    ? { ...details, title: reason, summary: t('permissions.command.described', { summary }) }
    : { ...details, title: t('permissions.command'), summary };
}

async function describeFileChange(
  action: ActionOf<'file-change' | 'file-read'>,
  { input, taskDirectory }: ApprovalFacts,
  t: Translator,
): Promise<ApprovalDescription> {
  const isEdit = 'old_string' in input;
  const replaced = isEdit ? undefined : await readReplacedFile(action.path);
  const kind = isEdit ? 'editFile' : replaced ? 'replaceFile' : 'createFile';
  const values = describeFile(action.path, taskDirectory, t);
  let variant: 'editFile.everywhere' | 'replaceFile.notCompared' | undefined;
  if (isEdit && input.replace_all === true) variant = 'editFile.everywhere';
  if (replaced && replaced.text === undefined) variant = 'replaceFile.notCompared';
  return {
    title: t(`permissions.${kind}`, values),
    summary: t(variant ? `permissions.${variant}` : `permissions.${kind}.summary`, values),
    subject: nameFile(action.path, taskDirectory),
    replacedText: replaced?.text,
    taskCoverage: t('permissions.fileChangeCoverage', {
      folder: describeCoveredFolder(action.folder, taskDirectory, t),
    }),
  };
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

function describeCoveredFolder(folder: string, taskDirectory: string, t: Translator): string {
  return folder === taskDirectory
    ? t('permissions.taskFolder')
    : describeFolder(folder, taskDirectory, t);
}

/** Most built-in tools have a title of their own, because their names mean little to the user. */
function describeBuiltinTool(tool: string, t: Translator): string {
  const title = builtinToolTitles[tool];
  return title ? t(title) : t('permissions.tool', { tool });
}

function describeInput(input: Record<string, unknown>): string {
  const [only, ...others] = Object.values(input);
  // The name of a single group of values says nothing more.
  if (others.length === 0 && isRecord(only)) return describeInput(only);
  return Object.entries(input)
    .map(([name, value]) => {
      const text = typeof value === 'string' ? value : JSON.stringify(value, null, 2);
      return `${name}: ${text}`;
    })
    .join('\n');
}

/** Escapes invisible characters, which could disguise a command or a file name as another one. */
export function showHidden({
  replacedText,
  ...description
}: ApprovalDescription): ApprovalDescription {
  const shown = Object.entries(description).map(([name, text]) => [
    name,
    text?.replaceAll(hidden, (character: string) =>
      character === '\n' || character === '\t'
        ? character
        : `\\u{${character.codePointAt(0)?.toString(16)}}`,
    ),
  ]);
  // The old content stays as it is, because the page compares it with the unescaped new content.
  return { ...Object.fromEntries(shown), replacedText };
}
