import * as z from 'zod/mini';
import { SpaceApiError } from '#shared/spaces/errors.ts';
import {
  MAX_SPACE_ICON_BYTES,
  spaceIconSchema,
  spaceTaskPageSchema,
  type SpaceTaskPage,
} from '#shared/spaces/records.ts';
import type { SpaceResponse } from '#shared/spaces/route-request.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import type { SpaceRequest } from '../use-space-request.ts';

/** The newest tasks that nobody has finished. */
const openTasks = {
  schemaVersion: 1,
  filter: {
    kind: 'condition',
    field: 'builtin.status',
    op: 'in',
    value: ['todo', 'in_progress'],
  },
  sort: { field: 'builtin.created_at', direction: 'desc' },
  page: { limit: 3, offset: 0 },
};

/** Creates the calls of a space that do not go through the checked client, because they have errors of their own. */
export function collaborationSpaceHttpApi(request: SpaceRequest) {
  return {
    /** Returns the newest open tasks of the space's project. */
    async todos(
      scope: SpaceScope,
      spaceId: string,
      { signal }: { signal?: AbortSignal } = {},
    ): Promise<SpaceTaskPage> {
      const path = `/project/v1/spaces/${encodeURIComponent(spaceId)}/tasks/query?ensureProject=true`;
      const answer = await request(
        { service: 'space', scope, path, method: 'POST', body: openTasks },
        signal,
      );
      return spaceTaskPageSchema.parse(checked(answer, 'project_request_failed'));
    },

    /** Stores a picture that a space can then take as its icon. */
    async uploadIcon(scope: SpaceScope, base64: string): Promise<{ icon_id: string }> {
      if (!isIconContent(base64)) throw new SpaceApiError(400, 'invalid_argument');
      const answer = await request({
        service: 'space',
        scope,
        path: '/space/v1/icons',
        method: 'POST',
        multipart: [{ name: 'file', filename: 'icon', base64 }],
        timeoutMs: 30_000,
      });
      return spaceIconSchema.parse(checked(answer, 'icon_upload_failed'));
    },
  };
}

function checked({ ok, status, data }: SpaceResponse, code: string): unknown {
  if (!ok) throw new SpaceApiError(status, code);
  return data;
}

function isIconContent(base64: string): boolean {
  // Checking a text that is far too long would block the page.
  if (base64.length > Math.ceil(MAX_SPACE_ICON_BYTES / 3) * 4) return false;
  if (!z.base64().safeParse(base64).success) return false;
  const padding = base64.length - base64.replace(/(?<!=)=+$/, '').length;
  const size = (base64.length / 4) * 3 - padding;
  return size > 0 && size <= MAX_SPACE_ICON_BYTES;
}
