import { pageMentionGate } from '#main/lib/config/gates/catalogue.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { findPageMentionTarget } from '#shared/artifact-space/page-mentions.ts';
import { captureArtifactScope } from '../cloud/artifact-scope.ts';
import { captureLocalArtifactHostContext } from '../local/contexts.ts';
import { faviconServiceSetting, LinkPreviews } from './link-previews.ts';
import { PageMentionApiClient } from './page-mention-client.ts';
import { PageMentions } from './page-mentions.ts';

let previews: LinkPreviews | undefined;
let mentions: PageMentions | undefined;

export function getLinkPreviews(): LinkPreviews {
  previews ??= new LinkPreviews({
    fetch: (input, init) => getNetworkRuntime().getFetch()(input, init),
    getFaviconService: () => getSetting(faviconServiceSetting),
  });
  return previews;
}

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
