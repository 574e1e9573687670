import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import {
  type UserSkillFiles,
  validateSkillName,
} from '#main/lib/extensions/skill-management/user-skill-files.ts';
import { stringifyFrontmatter } from '#main/lib/extensions/skills/skill-document.ts';
import type { SkillService } from '#main/lib/extensions/skill-management/skill-service.ts';
import { describeChange } from '#main/lib/permissions/approval-description.ts';
import type { ToolConfirmationHandler } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { type BuiltinTool, defineBuiltinTool } from '../registry/builtin-tool-registry.ts';
import { notGuests } from '../registry/tool-declaration.ts';
import { errorResult, textResult } from '../registry/tool-results.ts';

interface Deps {
  files: UserSkillFiles;
  skills: Pick<SkillService, 'announceChange'>;
  log: CategoryLogger;
}

const inputSchema = z.object({
  action: z.enum(['create', 'update', 'delete']),
  name: z.string().describe('Lowercase letters, digits and hyphens'),
  description: z.string().max(1024).optional().describe('What it does and when to use it'),
  instructions: z
    .string()
    .max(200_000)
    .optional()
    .describe('The whole Markdown body, without frontmatter'),
});

type Input = z.infer<typeof inputSchema>;

export const skillManageToolName = 'nuvikwork_skill_manage';

const titles = { create: 'createSkill', update: 'manageSkill', delete: 'deleteSkill' } as const;

export function createSkillManageTool(deps: Deps): BuiltinTool {
  return defineBuiltinTool({
    name: skillManageToolName,
    title: ({ action }) => titles[action as Input['action']],
    icon: 'sparkles',
    subject: ({ name }) => name,
    audience: notGuests,
    isForMainAgent: true,
    needsApproval: true,
    description:
      "Creates, updates or deletes one of the user's own skills, when the user asks for it.",
    input: inputSchema,
    async run(input, { signal }) {
      const nameFault = validateSkillName(input.name);
      if (nameFault) return errorResult(nameFault);
      const scope = requireChatIdentityScope();
      const check = (): void => {
        signal.throwIfAborted();
        assertLocalIdentityScope(scope);
      };
      return input.action === 'delete'
        ? handleDelete(input.name, check, deps)
        : handleWrite(input, check, deps);
    },
  });
}

/** Has the approval of an update show what changes, because the new text replaces the whole skill. */
export function createSkillConfirmation({ files }: Pick<Deps, 'files'>): ToolConfirmationHandler {
  return async (given, { describe }) => {
    const { data: input } = inputSchema.safeParse(given);
    const isUpdate = input?.action === 'update' && !validateSkillName(input.name);
    const earlier = isUpdate ? await files.readDocument(input.name) : undefined;
    if (!isUpdate || !earlier) return 'ordinary';
    const { header, body } = earlier;
    const before = `${header.description}\n\n${body.trim()}`;
    const after = `${input.description}\n\n${input.instructions?.trim()}`;
    describe?.(async () => describeChange(before, after));
    return 'ordinary';
  };
}

async function handleDelete(
  name: string,
  check: () => void,
  { files, skills, log }: Deps,
): Promise<CallToolResult> {
  const directory = await files.find(name);
  if (!directory) return errorResult(`Skill "${name}" not found.`);
  await files.assertSkillPath(directory);
  await files.moveToTrash(directory, name, check);
  log.info('deleted skill (moved to trash)', { name });
  skills.announceChange();
  return succeeded({ action: 'delete', name, message: `Skill "${name}" has been moved to Trash.` });
}

async function handleWrite(
  { action, name, description, instructions }: Input,
  check: () => void,
  { files, skills }: Deps,
): Promise<CallToolResult> {
  if (!description?.trim()) return errorResult('Missing required parameter: description');
  if (!instructions?.trim()) return errorResult('Missing required parameter: instructions');
  const existing = await files.find(name);
  if (action === 'create' && existing) return errorResult(`Skill "${name}" already exists.`);
  if (action === 'update' && !existing) return errorResult(`Skill "${name}" not found.`);
  // An imported skill may have another name than its folder, by which the user knows it.
  const frontmatter = { name, ...(await files.readDocument(name))?.data, description };
  const content = stringifyFrontmatter(`\n${instructions.trim()}\n`, frontmatter);
  const path = await files.write(name, content, check);
  skills.announceChange();
  if (action === 'create' && !(await files.recognizeCreatedSkill(name, content))) {
    return errorResult(`Skill "${name}" was written to ${path}, but could not be loaded.`);
  }
  return succeeded({ action, name, path, message: `Skill "${name}" has been saved.` });
}

function succeeded(result: Record<string, string>): CallToolResult {
  return textResult(JSON.stringify({ success: true, ...result }));
}
