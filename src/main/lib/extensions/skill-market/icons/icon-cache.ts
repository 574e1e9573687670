import { createHash, randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import { createSkillIconUrl } from '#shared/extension-market/skill-asset.ts';
import { readBitmapFormat } from '#shared/files/image-type.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { requestDownload } from '../install/download.ts';

interface Deps {
  getDirectory: () => string;
  fetch: typeof globalThis.fetch;
  log: CategoryLogger;
}

const maxIconBytes = 1024 * 1024;
const timeoutMs = 10_000;

/** Keeps the icons of market skills on disk. Only real images of a moderate size get there. */
export class SkillIconCache {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the address from which pages load the local copy, which is made if the icon is new or has moved. */
  async getCachedIconPath(skillId: string, iconUrl: string): Promise<string | null> {
    const { log } = this.#deps;
    const directory = this.#directoryOf(skillId);
    if (!iconUrl || !directory) return null;
    const hash = createHash('md5').update(iconUrl).digest('hex');
    const marker = path.join(directory, 'icon.md5');
    try {
      const cached = await this.getCachedIconFilePathById(skillId);
      if (cached && (await readFile(marker, 'utf8').catch(() => '')) === hash) {
        log.debug('Icon cache hit', { skillId });
        return createSkillIconUrl(skillId, hash);
      }
      log.debug('Downloading icon', { skillId });
      await mkdir(directory, { recursive: true, mode: 0o700 });
      const temporary = path.join(directory, `${randomUUID()}.tmp`);
      const extension = await this.downloadToFile(iconUrl, temporary);
      const icon = path.join(directory, `icon.${extension}`);
      await renameWithRetry(temporary, icon);
      // An earlier icon may be of another type.
      if (cached && cached !== icon) await rm(cached, { force: true });
      await writeFile(marker, hash, { mode: 0o600 });
      log.debug('Icon cached', { skillId });
      return createSkillIconUrl(skillId, hash);
    } catch (error) {
      log.warn('Failed to cache icon', { skillId, error: errorMessage(error) });
      return null;
    }
  }

  /** Returns the address from which pages load the icon that was cached last, or null. */
  async findCachedIcon(skillId: string): Promise<string | null> {
    return (await this.getCachedIconFilePathById(skillId)) ? createSkillIconUrl(skillId) : null;
  }

  async getCachedIconFilePathById(skillId: string): Promise<string | null> {
    const directory = this.#directoryOf(skillId);
    if (!directory) return null;
    const names = await readdir(directory).catch(() => []);
    const icon = names.find((name) => name.startsWith('icon.') && !/\.(md5|tmp)$/.test(name));
    return icon ? path.join(directory, icon) : null;
  }

  /** Downloads an image and returns the extension that fits its content. */
  async downloadToFile(url: string, destPath: string): Promise<string> {
    const bytes = await withDeadline(
      timeoutMs,
      async (signal) => {
        const response = await requestDownload(url, this.#deps.fetch, signal);
        if (response.status !== 200) {
          await response.body?.cancel();
          throw new Error(`HTTP ${response.status}`);
        }
        return readBoundedBody(response, maxIconBytes);
      },
      { what: 'The icon download' },
    );
    const type = readBitmapFormat(bytes);
    if (!type) throw new Error('The icon is not an image');
    await writeFile(destPath, bytes, { flag: 'wx', mode: 0o600 });
    return type.extension;
  }

  #directoryOf(skillId: string): string | undefined {
    const isSafe = skillId !== '' && !/[/\\:\0]|\.\./.test(skillId) && skillId !== '.';
    return isSafe ? path.join(this.#deps.getDirectory(), skillId) : undefined;
  }
}
