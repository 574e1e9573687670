import path from 'node:path';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { JsonStateFile } from '#main/lib/system/json-state-file.ts';
import { Emitter } from '#shared/async/emitter.ts';
import {
  type ThemeAppearance,
  themeAppearanceSchema,
} from '#shared/desktop-api/system-requests.ts';

/** Returns the valid patch. Throws for any other value and for unknown members. */
export function parseThemeAppearancePatch(value: unknown): ThemeAppearance {
  const { data } = themeAppearanceSchema.safeParse(value);
  if (!data) throw new Error('Invalid theme appearance');
  return data;
}

/** Stores how the application looks, for all windows. */
export class ThemeAppearanceService {
  readonly #file: JsonStateFile<ThemeAppearance>;
  readonly #changed = new Emitter<ThemeAppearance>();

  readonly onChanged = this.#changed.on;

  constructor(userData: string) {
    this.#file = new JsonStateFile<ThemeAppearance>({
      file: path.join(userData, 'theme-appearance.json'),
      schema: themeAppearanceSchema,
      initial: () => ({}),
    });
  }

  get(): Promise<ThemeAppearance> {
    return this.#file.read();
  }

  async update(patch: ThemeAppearance): Promise<ThemeAppearance> {
    const appearance = await this.#file.update((current) => ({ ...current, ...patch }));
    this.#changed.emit(appearance);
    return appearance;
  }
}

let service: ThemeAppearanceService | undefined;

export function getThemeAppearance(): ThemeAppearanceService {
  service ??= new ThemeAppearanceService(getDeviceUserDataDir());
  return service;
}
