import * as z from 'zod/mini';
import type { PanelTab } from '#renderer/platform/workbench/panel/panel-types.ts';
import { type SpaceDriveContext, spaceDriveContextSchema } from '#shared/spaces/route-request.ts';
import { spaceFileTabKind } from './tab-kind.ts';

const dataSchema = z.object({ context: spaceDriveContextSchema, id: z.string() });

export function toSpaceFileTab(
  context: SpaceDriveContext,
  { id, name }: { id: string; name: string },
): PanelTab {
  return { kind: spaceFileTabKind, id, title: name, data: { context, id } };
}

export function readSpaceFile({ data }: PanelTab): z.infer<typeof dataSchema> | undefined {
  return z.safeParse(dataSchema, data).data;
}
