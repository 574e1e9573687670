import { atom, getDefaultStore } from 'jotai';
import * as z from 'zod/mini';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import { storedAtom } from '#renderer/platform/storage/page-storage.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { taskOf } from '#renderer/platform/workbench/navigation.ts';
import { isDrawerOpenAtom } from '#renderer/platform/workbench/sidebar-state.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import type { CrashReportOffer } from '#shared/diagnostics/crash-report.ts';
import type { NpsInvitation } from './questionnaire/invitation.ts';

export type FeedbackView =
  | 'category'
  | 'problem'
  | 'idea'
  | 'network'
  | 'history'
  | 'questionnaire'
  | 'crash';

export interface FeedbackDialogState {
  isOpen: boolean;
  view: FeedbackView;
  /** Where the dialog was opened. */
  source?: string;
  description?: string;
  /** A picture of the window from before the dialog covered it. */
  screenshot?: string;
  /** The task that was shown. */
  chatId?: string;
  /** What the service asks after a feedback. */
  invitation?: NpsInvitation;
  /** The crash that the user may report. */
  crash?: CrashReportOffer;
}

export const closedDialog: FeedbackDialogState = { isOpen: false, view: 'category' };

export const feedbackDialogAtom = atom(closedDialog);

/** True while feedback is on its way, so that the next start tells the user how it has ended. */
export const isFeedbackFollowedAtom = storedAtom('feedback-followed', z.boolean(), false);

const screenshotTimeoutMs = 2000;

interface FeedbackOptions {
  source?: string;
  /** Opens the form for a problem at once. */
  isProblem?: boolean;
  /** Text to begin with. */
  prefillContent?: string;
  showHistory?: boolean;
}

/** Resolves once the dialog is open. */
export async function openFeedback({
  source = 'workbench',
  isProblem = false,
  prefillContent: description,
  showHistory,
}: FeedbackOptions = {}): Promise<void> {
  const store = getDefaultStore();
  if (store.get(feedbackDialogAtom).isOpen) return;
  if (showHistory) {
    store.set(feedbackDialogAtom, { isOpen: true, view: 'history', source });
    return;
  }
  // In a narrow window, the sidebar would cover what the picture is to show.
  store.set(isDrawerOpenAtom, false);
  const chatId = source === 'login' ? undefined : taskOf(mainNavigation.getCurrent());
  const screenshot = await captureWindow(chatId);
  const view = isProblem || description ? 'problem' : 'category';
  store.set(feedbackDialogAtom, { isOpen: true, view, source, description, screenshot, chatId });
}

/** Feedback can be given without a picture, so nobody waits long for one. */
async function captureWindow(chatId: string | undefined): Promise<string | undefined> {
  const capture = async () => getDesktopApi().captureScreenshot?.({ chatId });
  const picture = await withDeadline(screenshotTimeoutMs, capture, {
    what: 'Capturing the window',
  }).catch(() => undefined);
  return picture ?? undefined;
}
