import { TRPCError } from '@trpc/server';
import * as z from 'zod';
import {
  readAwarenessSettingsSnapshot,
  updateAwarenessSettings,
} from '#main/lib/memory/awareness-settings.ts';
import { runReflection } from '#main/lib/memory/reflection/reflection.ts';
import {
  checkSkillEvolutionOutcomes,
  dismissSkillSuggestion,
  getSkillSuggestion,
  getSkillSuggestions,
  getSkillSuggestionsBySubChat,
  updateSuggestionStatus,
} from '#main/lib/memory/review-sink/skill-suggestions.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import {
  awarenessSettingsPatchSchema,
  suggestionStatusSchema,
} from '#shared/memory/awareness-records.ts';
import { AWARENESS_EVENTS } from '#shared/tracking-events/tools.ts';
import { identityProcedure } from './trpc.ts';

const id = z.string().min(1);
const statusList = z.array(suggestionStatusSchema).optional();

const suggestionProcedure = identityProcedure.use(async ({ next }) => {
  const result = await next();
  if (result.ok || !hasErrorCode(result.error.cause, 'SKILL_SUGGESTION_NOT_FOUND')) return result;
  const { cause } = result.error;
  throw new TRPCError({ code: 'NOT_FOUND', message: errorMessage(cause), cause });
});

/** The procedures of the router `awareness` for its settings, reflections and skill suggestions. */
export const awarenessSuggestionProcedures = {
  getSettings: identityProcedure.query(readAwarenessSettingsSnapshot),
  updateSettings: identityProcedure.input(awarenessSettingsPatchSchema).mutation(({ input }) => {
    const { awarenessEnabled: previous } = readAwarenessSettingsSnapshot();
    const settings = updateAwarenessSettings(input);
    const { awarenessEnabled: enabled } = settings;
    if (enabled !== previous) {
      const event_type = AWARENESS_EVENTS.MODE_TOGGLED;
      trackingService.track({ event_type, enabled, previous_enabled: previous });
    }
    return settings;
  }),
  runReflection: identityProcedure.mutation(runReflection),

  getSkillSuggestions: suggestionProcedure
    .input(
      z
        .object({
          status: statusList,
          limit: z.int().min(1).max(100).default(20),
          offset: z.int().min(0).default(0),
        })
        .prefault({}),
    )
    .query(({ input }) => getSkillSuggestions(input)),
  getSkillSuggestionsBySubChat: suggestionProcedure
    .input(z.object({ subChatId: id, status: statusList }))
    .query(({ input }) => getSkillSuggestionsBySubChat(input)),
  getSkillSuggestion: suggestionProcedure.input(id).query(({ input }) => getSkillSuggestion(input)),
  dismissSkillSuggestion: suggestionProcedure
    .input(id)
    .mutation(({ input }) => dismissSkillSuggestion(input)),
  updateSuggestionStatus: suggestionProcedure
    .input(z.object({ id, status: suggestionStatusSchema, evolutionChatId: id.optional() }))
    .mutation(({ input }) => updateSuggestionStatus(input)),
  checkSkillEvolutionOutcomes: suggestionProcedure
    .input(z.object({ suggestionIds: z.array(id).max(200) }))
    .mutation(({ input }) => checkSkillEvolutionOutcomes(input.suggestionIds)),
};
