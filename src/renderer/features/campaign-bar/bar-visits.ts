import { useAtom } from 'jotai';
import { useEffect, useEffectEvent, useState } from 'react';
import * as z from 'zod/mini';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { ownStoredAtom } from '#renderer/platform/storage/page-storage.ts';
import { longestTimerMs } from '#shared/async/deadline.ts';
import type { CampaignBar } from '#shared/home/campaign-bar.ts';

const hourMs = 60 * 60_000;
const defaultCooldownHours = 24;
const maxRemembered = 50;

const visitSchema = z.object({
  id: z.string(),
  impressions: z.int(),
  /** Milliseconds since the epoch. */
  hiddenUntil: z.number(),
  isDismissed: z.boolean(),
});
type Visit = z.infer<typeof visitSchema>;

const visitsOf = ownStoredAtom('campaign-bars', z.array(visitSchema), []);

/**
 * When this window has last counted each bar, by account and bar. A bar counts once in this time, however often the user
 * returns to the page.
 */
const counted = new Map<string, number>();
const visitMs = 12 * hourMs;

/**
 * Returns whether the bar is shown now, and functions that close it for good or for a while. `onImpression` is called each
 * time that counts as a new one.
 */
export function useBarVisits(
  { id, startAt, endAt, fatigue }: CampaignBar,
  onImpression: () => void,
) {
  const owner = usePageSession().scope.identityKey;
  const [visits, setVisits] = useAtom(visitsOf(owner));
  const [now, setNow] = useState(Date.now);
  const known = visits.find((visit) => visit.id === id);
  const visit: Visit = known ?? { id, impressions: 0, hiddenUntil: 0, isDismissed: false };
  const change = (next: Partial<Visit>): void =>
    setVisits(
      [...visits.filter((other) => other.id !== id), { ...visit, ...next }].slice(-maxRemembered),
    );

  const start = Math.max(startAt ? Date.parse(startAt) : 0, visit.hiddenUntil);
  const end = endAt ? Date.parse(endAt) : Infinity;
  const visitKey = `${owner}:${id}`;
  const isCounted = now - (counted.get(visitKey) ?? -Infinity) < visitMs;
  const mayAppear = !fatigue || isCounted || visit.impressions < fatigue.maxImpressions;
  const isShown = !visit.isDismissed && mayAppear && start <= now && now < end;

  // Appears and disappears in time, also while the user stays on the page.
  const next = now < start ? start : end;
  useEffect(() => {
    if (!Number.isFinite(next)) return undefined;
    const delay = Math.min(Math.max(next - Date.now(), 0), longestTimerMs);
    const timer = setTimeout(() => setNow(Date.now()), delay);
    return () => clearTimeout(timer);
  }, [next, now]);

  const countImpression = useEffectEvent(() => {
    if (isCounted) return;
    counted.set(visitKey, now);
    onImpression();
    change({ impressions: visit.impressions + 1 });
  });
  useEffect(() => {
    if (isShown) countImpression();
  }, [id, isShown]);

  return {
    isShown,
    dismiss: () => change({ isDismissed: true }),
    dismissForNow: () => {
      const cooldownHours = fatigue?.cooldownHours ?? defaultCooldownHours;
      setNow(Date.now());
      counted.delete(visitKey);
      change({ hiddenUntil: Date.now() + cooldownHours * hourMs });
    },
  };
}
