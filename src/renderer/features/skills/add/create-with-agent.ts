import { toast } from '#renderer/platform/design/toast.tsx';
import { insertSuggestion, newTaskDraft, useDraft } from '#renderer/platform/composer/draft.ts';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useMarketTracking } from '#renderer/platform/market/tracking.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { skillCreationPartSchema } from '#shared/messages/parts.ts';
import { SKILL_SCREEN_EVENTS } from '#shared/tracking-events/markets.ts';

interface CreateSkillRequest {
  /** What the skill is for, if the user has said so. */
  prompt: string;
  source: 'skills_page' | 'bridge' | 'message_action' | 'official_create_skill';
}

/** Returns a function that opens a new task in which the agent writes a skill. */
export function useCreateSkillWithAgent(): (request: CreateSkillRequest) => Promise<void> {
  const session = usePageSession();
  const [, setDraft] = useDraft(newTaskDraft);
  const track = useMarketTracking();
  return async ({ prompt, source }) => {
    const { scope: expectedScope, rpc } = session;
    let directory: string;
    try {
      ({ directory } = await rpc.skills.getCreationDirectory.query({ expectedScope }));
    } catch {
      if (session.isCurrent()) toast.error(t('skills.createWithDovri.prepareError'));
      return;
    }
    if (!session.isCurrent()) return;
    const skill = { label: '@create-skill', token: '@[skill:host:create-skill]' };
    // The user sees the folder's name, and the agent its path.
    const folder = { label: '@skills', token: `@[folder:local:${directory}]` };
    const isMentionable = !/[\]\r\n]/.test(directory);
    const request = t('skills.createWithDovri.prompt', {
      directory: isMentionable ? folder.label : directory,
    });
    setDraft((draft) => ({
      ...insertSuggestion(draft, {
        text: `${skill.label} ${request}\n\n${prompt}`,
        mentions: isMentionable ? [skill, folder] : [skill],
      }),
      skillCreation: skillCreationPartSchema.parse({
        type: 'skill-creation-request',
        version: 1,
        operation: 'create',
        skillId: 'host:create-skill',
        creationId: crypto.randomUUID(),
        entrySource: source,
      }),
    }));
    mainNavigation.navigate({ type: 'new-chat' });
    track({ event_type: SKILL_SCREEN_EVENTS.CREATE_WITH_DOVRI, source });
  };
}
