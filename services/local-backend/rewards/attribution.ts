import path from 'node:path';
import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import { featureOrigins } from '#shared/profile/origins.ts';
import { json, type Route } from '../core/call.ts';
import { StateFile } from '../core/state-file.ts';
import type { MarketingOptions } from './marketing.ts';
import type { Marketing } from './marketing-file.ts';

const reportSchema = z.looseObject({ event: z.string().min(1), event_id: z.string().min(1) });

/** Answers which campaign an installation belongs to, and keeps the milestones that installations report. */
export function createAttributionRoutes(
  campaigns: NonNullable<Marketing['attribution']>,
  { folder }: MarketingOptions,
): Route[] {
  const origins = [featureOrigins.growth];
  const reports = new StateFile({
    file: path.join(folder, 'growth-reports.json'),
    schema: z.array(reportSchema),
    initial: () => [],
  });
  return [
    {
      method: 'GET',
      path: '/attribution/query',
      origins,
      handle({ url }) {
        const attributionId = url.searchParams.get('attribution_id') ?? '';
        const isKnown = Object.hasOwn(campaigns, attributionId);
        if (!isKnown) return json({ error: 'not_found' }, 404);
        return json({
          attribution_id: attributionId,
          source_type: 'installer',
          status: 'matched',
          tracking_params: campaigns[attributionId],
        });
      },
    },
    {
      method: 'POST',
      path: '/attribution/report',
      origins,
      handle({ body }) {
        const { data } = reportSchema.safeParse(parseJson(body.toString()));
        if (!data) return json({ error: 'invalid_request' }, 400);
        reports.update((all) =>
          all.some((known) => known.event_id === data.event_id) ? all : [...all, data],
        );
        return json({});
      },
    },
  ];
}
