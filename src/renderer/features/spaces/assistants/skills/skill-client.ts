import * as z from 'zod/mini';
import { uploadSpaceSkillPackage } from '#renderer/platform/spaces/connectors/skill-package.ts';
import { pageOf } from '#shared/spaces/records.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import type { SpaceApiClient } from '#shared/spaces/space-client.ts';

const skillSchema = z.looseObject({
  id: z.string(),
  name: z.string(),
  name_zh: z.optional(z.string()),
  description: z.optional(z.string()),
  description_zh: z.optional(z.string()),
  /** Names its installation. Without it, the assistants of the space do not have the skill. */
  install_id: z.optional(z.string()),
});
export type SpaceSkill = z.infer<typeof skillSchema>;

const ticketSchema = z.object({
  endpoint: z.string(),
  fields: z.record(z.string(), z.string()),
});

/** Creates the client for the skills of a space's assistants. */
export function createSkillClient(
  { checkedSpaceRequest }: SpaceApiClient,
  scope: SpaceScope,
  spaceId: string,
) {
  const hub = `/space/v1/spaces/${encodeURIComponent(spaceId)}/digital-employee/skill-hub`;
  const post = (path: string, body: Record<string, string>, signal?: AbortSignal) =>
    checkedSpaceRequest(scope, { method: 'POST', path: `${hub}/${path}`, body, signal });
  return {
    async list(signal?: AbortSignal): Promise<SpaceSkill[]> {
      const path = `${hub}/skills`;
      const answer = await checkedSpaceRequest(scope, { method: 'GET', path, signal });
      return z.parse(pageOf(skillSchema), answer).items;
    },
    install: (id: string) => post('installs', { kind: 'skill', id }),
    uninstall: (installId: string) =>
      checkedSpaceRequest(scope, {
        method: 'DELETE',
        path: `${hub}/installs/${encodeURIComponent(installId)}`,
      }),
    /** Adds a skill that the user has as a package. */
    async upload(file: File, signal: AbortSignal): Promise<void> {
      const created = await post('my-skills', { name: file.name.replace(/\.zip$/i, '') }, signal);
      const { id } = skillSchema.parse(created);
      const place = `my-skills/${encodeURIComponent(id)}/upload`;
      const ticket = ticketSchema.parse(await post(place, { file_name: file.name }, signal));
      await uploadSpaceSkillPackage({ ...ticket, file }, signal);
      await post(`${place}/commit`, {}, signal);
    },
  };
}
