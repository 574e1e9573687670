import { realpath } from 'node:fs/promises';
import path from 'node:path';
import {
  type CapabilityContext,
  type CapabilityProvider,
  type CapabilityRequest,
  type CapabilityResult,
  fail,
  succeed,
} from '#main/lib/capabilities/capability.ts';
import { reportChange } from '#main/lib/capabilities/change-reporter.ts';
import { defineCapability } from '#main/lib/capabilities/define-capability.ts';
import { readText } from '#main/lib/capabilities/request-params.ts';
import { assertIdentityFileAccess } from '#main/lib/data/workspaces/identity-file-access.ts';
import { getSubChatSessionInfo } from '#main/lib/data/session-history/sub-chat-session-info.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import type { SlidesTemplate } from '#shared/slides-templates/records.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { TemplateService } from './template-service.ts';

interface Deps {
  service: () => Pick<TemplateService, 'createDraft' | 'listDrafts' | 'listForSelector'>;
  /** Called after the drafts have changed. */
  announce: () => void;
  log: CategoryLogger;
}

/** Lets agents see the slides templates and prepare new ones. Only the user turns a draft into a template. */
export class SlidesTemplateCapabilities implements CapabilityProvider {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  register(context: CapabilityContext): void {
    context.register({
      ...defineCapability({
        pattern: 'nuvikwork.slides_templates',
        title: 'slidesTemplates.title',
        description: 'slidesTemplates.capability',
        owner: 'slides-templates',
        domain: 'resources',
        agentHint:
          'add: name, description, and either "file" (a .pptx in the task’s folder) or "folder" (one there with TEMPLATE.md on the design, sample slides as HTML pages, and template.json: {"theme": {"colors": {"background", "primary", "accent", "text"}}, "referenceSlides": [{"file": "slides/1.html"}]}). The same name replaces the draft',
        actions: {
          query: () => this.#query(),
          add: (request) => this.#add(request),
        },
        examples: { query: '查询幻灯片模板', add: '把这份演示文稿做成模板' },
      }),
      unaskedActions: ['add'],
    });
  }

  async #query(): Promise<CapabilityResult> {
    const service = this.#deps.service();
    const describe = ({ title, description, source, attachment }: SlidesTemplate) => ({
      name: title,
      description,
      source,
      file: attachment.path,
    });
    return succeed(undefined, {
      templates: (await service.listForSelector('en')).map(describe),
      drafts: (await service.listDrafts('en')).map(describe),
    });
  }

  async #add({ params = {}, requestContext }: CapabilityRequest): Promise<CapabilityResult> {
    const [name, file, folder] = [params.name, params.file, params.folder].map(readText);
    const given = file ?? folder;
    if (!name || !given) return fail('Give a name, and a file or folder');
    const { announce, log, service } = this.#deps;
    const change = { done: 'Slides template drafted', fields: { name } };
    return reportChange(log, change, async () => {
      const workspace = getSubChatSessionInfo(requestContext.subChatId)?.cwd;
      const source = workspace && (await realpath(path.resolve(workspace, given)));
      if (!source || !isPathInside(await realpath(workspace), source)) {
        return fail('The file or folder must be in the task’s folder');
      }
      assertIdentityFileAccess(source);
      const description = readText(params.description);
      const draft = await service().createDraft(name, {
        ...(file ? { file: source } : { folder: source }),
        fields: description ? { description } : {},
      });
      announce();
      return succeed(
        'The draft is ready. Ask the user to look at it in the settings under "Slides templates", and to save it there.',
        { name: draft.slice(1) },
      );
    });
  }
}
