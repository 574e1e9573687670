import { t } from '#main/lib/desktop/language.ts';
import { cutText } from '#shared/cut-text.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { serializeSkillMentionReference } from '#shared/messages/mention-tokens.ts';
import type { InboundMessage } from '../plugins/inbound-message.ts';

export interface ListedSkill {
  name: string;
  description: string;
  status: string;
}

interface Deps {
  listSkills: () => Promise<readonly ListedSkill[]>;
  log: CategoryLogger;
}

/** Sends a text to the conversation that a command came from. */
export type Reply = (text: string) => void | Promise<void>;

/** Returns how people write a command where the message comes from. */
export function nameCommand({ commandPrefix = '/' }: InboundMessage, name: string): string {
  return commandPrefix + name;
}

const statusIcons: Record<string, string> = {
  enabled: '✅',
  not_enabled: '⬜',
  disabled: '⛔',
};
const maxDescriptionLength = 40;

/** Answers "/skill" with the list of skills. */
export async function handleSkillCommand(
  message: InboundMessage,
  reply: Reply,
  { listSkills, log }: Deps,
): Promise<true> {
  try {
    const skills = await listSkills();
    const command = nameCommand(message, 'skill');
    const hint = t('channels.slash.skill.listHint', { command });
    await reply(skills.length > 0 ? formatSkills(skills, hint) : t('channels.slash.skill.empty'));
  } catch (error) {
    log.error('Failed to handle /skill command', { error: errorMessage(error) });
    await reply(t('channels.slash.skill.listFailed'));
  }
  return true;
}

/**
 * Turns "/skill NAME TEXT" into a mention of the skill. Returns false if the message, now rewritten, is to go on to
 * the agent.
 */
export async function handleSkillTrigger(
  message: InboundMessage,
  request: string,
  reply: Reply,
  { listSkills, log }: Deps,
): Promise<boolean> {
  try {
    const skill = findNamedSkill(await listSkills(), request);
    if (!skill) {
      const [name = ''] = request.split(/\s/);
      const command = nameCommand(message, 'skill');
      await reply(t('channels.slash.skill.notFound', { name, command }));
      return true;
    }
    const { name, status } = skill;
    if (status === 'not_enabled' || status === 'disabled') {
      const key = status === 'disabled' ? 'disabled' : 'notEnabled';
      await reply(t(`channels.slash.skill.${key}`, { name }));
      return true;
    }
    const mention = `@[skill:${serializeSkillMentionReference({ runtimeName: name })}]`;
    const text = [mention, request.slice(name.length).trim()].filter(Boolean).join(' ');
    message.content = { ...message.content, text };
    log.info('Skill trigger injected', { skill: name });
    return false;
  } catch (error) {
    log.error('Failed to handle /skill trigger', { error: errorMessage(error) });
    await reply(t('channels.slash.skill.triggerFailed'));
    return true;
  }
}

/** Finds the skill that the request begins with. A name can contain blanks, so the longest one counts. */
function findNamedSkill(skills: readonly ListedSkill[], request: string): ListedSkill | undefined {
  const text = request.toLowerCase();
  return skills
    .toSorted((a, b) => b.name.length - a.name.length)
    .find(({ name }) => {
      const rest = text.slice(name.length);
      return text.startsWith(name.toLowerCase()) && (rest === '' || /^\s/.test(rest));
    });
}

function formatSkills(skills: readonly ListedSkill[], hint: string): string {
  const columnName = t('channels.slash.skill.columnName');
  const width = Math.max(4, columnName.length, ...skills.map(({ name }) => name.length));
  const rows = skills.map(({ name, description, status }) => {
    const isLong = description.length > maxDescriptionLength;
    const text = isLong ? `${cutText(description, maxDescriptionLength)}...` : description;
    return `${name.padEnd(width)} | ${statusIcons[status] ?? '?'} | ${text}`;
  });
  return [
    t('channels.slash.skill.listTitle'),
    '',
    `${columnName.padEnd(width)} |    | ${t('channels.slash.skill.columnDescription')}`,
    `${'-'.repeat(width + 1)}|----|----`,
    ...rows,
    '',
    '---',
    hint,
  ].join('\n');
}
