import { readFile } from 'node:fs/promises';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Schemes } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { parseSkillIconUrl, SKILL_ASSET_SCHEME } from '#shared/extension-market/skill-asset.ts';
import { readBitmapFormat } from '#shared/files/image-type.ts';

type FindIcon = (skillId: string) => Promise<string | null>;

/** Serves the cached icons of skills to pages. */
export function registerSkillAssetProtocol(
  schemes: Pick<Schemes, 'register'>,
  findIcon: FindIcon,
): Dispose {
  const dispose = schemes.register(SKILL_ASSET_SCHEME, ({ url }) => serveSkillIcon(url, findIcon));
  createCategoryLogger('SkillMarket').info(`Registered ${SKILL_ASSET_SCHEME}:// protocol handler`);
  return dispose;
}

export async function serveSkillIcon(url: string, findIcon: FindIcon): Promise<Response> {
  const skillId = parseSkillIconUrl(url);
  if (skillId === undefined) return new Response('Bad Request', { status: 400 });
  const file = await findIcon(skillId);
  const content = file && (await readFile(file).catch(() => undefined));
  const type = content && readBitmapFormat(content);
  if (!type) return new Response('Not Found', { status: 404 });
  return new Response(new Uint8Array(content), {
    headers: { 'content-type': type.mediaType, 'x-content-type-options': 'nosniff' },
  });
}
