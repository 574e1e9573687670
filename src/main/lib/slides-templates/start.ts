import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { getDocumentPreviews } from '#main/lib/files/thumbnails/document-previews.ts';
import { registerCapabilityFamily } from '#main/lib/capabilities/capability-families.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { readPicture } from '#platform/reader-process/read-picture.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { SlidesTemplateCapabilities } from './template-capabilities.ts';
import { remindOfSlidesTemplate } from './template-instruction.ts';
import { TemplateService } from './template-service.ts';

let service: TemplateService | undefined;

export function getTemplateService(): TemplateService {
  return (service ??= new TemplateService({
    dialogs: () => getShell().dialogs,
    async drawFirstSlide(file) {
      const preview = await getDocumentPreviews().extractPptxPreview(file, true);
      if (preview.type !== 'thumbnail') return undefined;
      const image = Buffer.from(preview.data, 'base64');
      if (preview.mimeType === 'image/png') return image;
      const drawn = await readPicture('drawPicture', image, { format: 'png' });
      return drawn && Buffer.from(drawn.data, 'base64');
    },
  }));
}

const draftChanges = new Emitter();

/** Fires after an agent has prepared a template. */
export const onTemplateDraftsChanged = draftChanges.on;

/** Lets agents use the templates that messages attach, and prepare new ones, until disposed. */
export function startSlidesTemplates(): Dispose {
  const disposals = [
    getChatSessions().extensions.mentionHooks.register(remindOfSlidesTemplate),
    registerCapabilityFamily(
      async () =>
        new SlidesTemplateCapabilities({
          service: getTemplateService,
          announce: () => draftChanges.emit(),
          log: createCategoryLogger('SlidesTemplates'),
        }),
    ),
  ];
  return () => disposeAll(disposals);
}
