import { lazyView } from '#renderer/platform/design/lazy-view.tsx';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import { MarkdownView } from '#renderer/platform/design/markdown/markdown.tsx';
import { afterFirstDrawing } from '#renderer/platform/desktop/first-drawing.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

const ViewWithTexts = lazyWithTexts(() => import('./chat-view.tsx'));
const ChatView = lazyView(async () => {
  const [view] = await Promise.all([ViewWithTexts.preload(), MarkdownView.preload()]);
  return view;
});

export const chatContribution: WorkbenchContribution = {
  id: 'workbench.contrib.chat',
  activate() {
    // Most users open a task next, so the view is loaded ahead of time.
    return afterFirstDrawing(() => void ChatView.preload());
  },
  views: { chat: ChatView },
};
