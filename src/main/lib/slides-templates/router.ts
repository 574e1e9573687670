import * as z from 'zod';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { templateNameSchema } from '#shared/slides-templates/records.ts';
import { translate } from '#shared/locale/translate.ts';
import { getTemplateService, onTemplateDraftsChanged } from './start.ts';
import { readDraftReferenceHtml, readReferenceHtml } from './template-folders.ts';
import { findAppliedTemplate } from './template-instruction.ts';

const templateSchema = z.object({ name: templateNameSchema });
const draftSchema = z.object({ draft: z.string().max(81) });
const pageSchema = z.object({ path: z.string().min(1).max(400) });

/** The slides templates of the identity and of the application. */
export const slidesTemplateProcedures = router({
  list: identityProcedure.query(() => getTemplateService().listForSelector(getLanguage())),
  /** Returns the HTML of a sample page. Pages may show it only without scripts and network. */
  readPage: identityProcedure
    .input(templateSchema.extend(pageSchema.shape))
    .query(({ input }) => readReferenceHtml(input.name, input.path)),
  /** Returns what agents have prepared. The id of a draft begins with a dot. */
  listDrafts: identityProcedure.query(() => getTemplateService().listDrafts(getLanguage())),
  readDraftPage: identityProcedure
    .input(draftSchema.extend(pageSchema.shape))
    .query(({ input }) => readDraftReferenceHtml(input.draft, input.path)),
  saveDraft: identityProcedure
    .input(draftSchema)
    .mutation(({ input }) => getTemplateService().commitTemplateDraft(input.draft)),
  discardDraft: identityProcedure
    .input(draftSchema)
    .mutation(({ input }) => getTemplateService().discardDraft(input.draft)),
  onDraftsChanged: identityProcedure.subscription(({ signal }) =>
    eventStream<void>(onTemplateDraftsChanged, signal),
  ),
  getApplied: identityProcedure
    .input(z.object({ subChatId: z.string().min(1).max(128) }))
    .query(({ input }) => findAppliedTemplate(input.subChatId)),
  /** Asks for a presentation. Returns the name of the new template, or null if the user cancelled. */
  add: identityProcedure.mutation(() =>
    getTemplateService().add({
      dialogTitle: translate(getLanguage(), 'slidesTemplates.add'),
    }),
  ),
  rename: identityProcedure
    .input(templateSchema.extend({ to: z.string().trim().max(200) }))
    .mutation(({ input }) => getTemplateService().renameTemplate(input.name, input.to)),
  delete: identityProcedure
    .input(templateSchema)
    .mutation(({ input }) => getTemplateService().deleteTemplate(input.name)),
  export: identityProcedure.input(templateSchema).mutation(({ input }) =>
    getTemplateService().exportTemplate(input.name, {
      dialogTitle: translate(getLanguage(), 'slidesTemplates.export.title'),
      filterName: translate(getLanguage(), 'slidesTemplates.file'),
    }),
  ),
});
