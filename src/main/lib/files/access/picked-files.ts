import * as z from 'zod';
import { captureLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, updateSetting } from '#main/lib/data/settings/settings.ts';

const pictureExtensions = /\.(?:apng|avif|bmp|gif|ico|jfif|jpe?g|png|svg|webp)$/i;
const maxStoredPictures = 200;

/** The most recently picked pictures, oldest first. */
const pickedPicturesSetting = defineSetting({
  key: 'pickedPictures',
  schema: z.array(z.string()),
  default: [],
  scope: 'identity',
});

/**
 * Remembers which files each identity has picked or dropped. Pictures are also stored, because an unsent draft
 * survives a restart and shows their thumbnails.
 */
export class PickedFiles {
  /** Maps each file to the key of the identity that picked it last. */
  readonly #owners = new Map<string, string>();

  /** Throws if nobody is signed in, or if a picture cannot be stored; it then counts until the next restart. */
  add(file: string): void {
    this.#owners.set(file, captureLocalIdentityScope().identityKey);
    if (!pictureExtensions.test(file)) return;
    updateSetting(pickedPicturesSetting, (pictures) =>
      [...pictures.filter((picture) => picture !== file), file].slice(-maxStoredPictures),
    );
  }

  /** Returns whether the identity of the running operation has picked the file. */
  has(file: string): boolean {
    if (this.#owners.get(file) === requireChatIdentityScope().identityKey) return true;
    return pictureExtensions.test(file) && getSetting(pickedPicturesSetting).includes(file);
  }
}
