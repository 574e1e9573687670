import { pageMentionGate } from '#main/lib/config/gates/catalogue.ts';
import { findPageMentionTarget } from '#shared/artifact-space/page-mentions.ts';
import { captureArtifactScope } from '../cloud/artifact-scope.ts';
import { captureLocalArtifactHostContext } from '../local/contexts.ts';
import { PageMentionApiClient } from './page-mention-client.ts';
import { PageMentions } from './page-mentions.ts';

let mentions: PageMentions | undefined;

export function getPageMentions(): PageMentions {
  mentions ??= new PageMentions({
    client: new PageMentionApiClient({
      validateTarget: ({ appId, href }) => findPageMentionTarget(href)?.appId === appId,
    }),
    gate: pageMentionGate,
    capture() {
      const { key, baseUrl, assertCurrent } = captureArtifactScope();
      return { key, apiBase: baseUrl, assertCurrent, run: captureLocalArtifactHostContext().run };
    },
  });
  return mentions;
}
