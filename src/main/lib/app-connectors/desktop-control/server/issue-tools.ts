import * as z from 'zod';
import {
  feedbackIdSchema,
  maxFeedbackDescriptionLength,
  maxFeedbackScreenshots,
} from '#shared/diagnostics/feedback.ts';
import { requireSession } from '../tasks/session-resolution.ts';
import {
  type IssueDelivery,
  type IssueSubmission,
  validateScreenshots,
  viewIssue,
} from '../tasks/issue-view.ts';
import { type ControlTool, defineControlTool } from './control-tool.ts';

interface Issue {
  submission: IssueSubmission;
  delivery?: IssueDelivery;
}

/** Sends reports about the application to its makers. The area that has the feedback form registers it. */
export interface IssueReporter {
  submit: (report: {
    requestId: string;
    description: string;
    sessionId: string | undefined;
    screenshots: string[];
  }) => Promise<Issue>;
  /** Throws if there is no such report. */
  read: (requestId: string) => Promise<Issue>;
}

export function createIssueTools(reporter: IssueReporter): ControlTool[] {
  const view = ({ submission, delivery }: Issue) => viewIssue(submission, delivery);
  return [
    defineControlTool({
      name: 'issue_report',
      description: 'Report a problem with the application',
      input: z.strictObject({
        request_id: feedbackIdSchema.describe(
          'A new unique id. Repeating it does not send a second report',
        ),
        description: z.string().trim().min(1).max(maxFeedbackDescriptionLength),
        session_id: z
          .string()
          .min(1)
          .max(200)
          .optional()
          .describe('The session in which the problem appeared'),
        screenshots: z
          .array(z.string())
          .max(maxFeedbackScreenshots)
          .default([])
          .describe('Absolute paths'),
      }),
      async run({ request_id: requestId, description, session_id: sessionId, screenshots }) {
        if (sessionId) requireSession(sessionId);
        const files = await validateScreenshots(screenshots);
        return view(
          await reporter.submit({ requestId, description, sessionId, screenshots: files }),
        );
      },
    }),
    defineControlTool({
      name: 'issue_status',
      description: 'Read whether a report has been delivered',
      input: z.strictObject({ issue_id: feedbackIdSchema }),
      isReadOnly: true,
      run: async (input) => view(await reporter.read(input.issue_id)),
    }),
  ];
}
