import { extractArtifacts, type ExtractionOptions } from '#shared/artifacts/extract-artifacts.ts';
import { isPresentArtifactTool } from '#shared/artifacts/tool-names.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { withArtifactHistoryMessages } from '../messages/history-iteration.ts';

type ProjectionOptions = Pick<
  ExtractionOptions,
  'repoRoot' | 'allowedDirectories' | 'presentedRelativePathRoot'
>;

/**
 * Returns the files that a conversation's answers created and presented. `maxRows` restricts it to the newest
 * messages.
 */
export function readArtifactProjection(
  subChatId: string,
  options: ProjectionOptions,
  maxRows?: number,
): ReturnType<typeof extractArtifacts> {
  const channelMediaAsFinalArtifact =
    AppProfile.isCustomerProfile &&
    AppProfile.policy.flagWhenReady('imChannels.mediaAsFinalArtifact');
  return withArtifactHistoryMessages(
    subChatId,
    (messages) =>
      extractArtifacts(messages, {
        ...options,
        isPresentTool: isPresentArtifactTool,
        channelMediaAsFinalArtifact,
        requireWriteToolSuccess: AppProfile.policy.flagWhenReady(
          'artifacts.requireWriteToolSuccess',
        ),
      }),
    maxRows,
  );
}
