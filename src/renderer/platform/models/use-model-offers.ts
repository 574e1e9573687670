import { useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import type { ListedModel } from '#shared/models/model-list.ts';
import { useRpc } from '../identity/page-context.ts';
import { formatDay, formatTime } from '../locale/format.ts';
import { languageAtom } from '../locale/language.ts';
import { t } from '../locale/t.ts';
import { useTimeWindowClock } from '../locale/use-time-window-clock.ts';

/** Returns a function that describes a model's discount and campaigns, one short text each. */
export function useModelOffers(models: readonly ListedModel[]): (model: ListedModel) => string[] {
  const language = useAtomValue(languageAtom);
  const { activities = [] } =
    useQuery(useRpc().settings.getModelActivities.queryOptions()).data ?? {};
  const first = Math.min(...models.flatMap((model) => model.discountCountdownTargetAt ?? []));
  const startAt = first === Infinity ? undefined : new Date(first).toISOString();
  const now = useTimeWindowClock({ startAt });
  return ({ key, promotion, discountCountdownTargetAt = 0 }) => {
    const badge = promotion?.active && (promotion.badge[language] ?? promotion.badge.en);
    const start = new Date(discountCountdownTargetAt);
    const countdown =
      discountCountdownTargetAt > now &&
      t('modes.discountStarts', { day: formatDay(start), time: formatTime(start) });
    const tags = activities.filter(({ modelName }) => modelName === key).map(({ tag }) => tag);
    return [badge || countdown || [], tags].flat();
  };
}
