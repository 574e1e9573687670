import { File, FolderTree } from 'lucide-react';
import { iconOfFile } from '#renderer/platform/design/file-icon.tsx';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { OpenActions, WindowAction } from './open-actions.tsx';

const FileTab = lazyWithTexts(() => import('./file-tab.tsx'));
const DocumentViewer = lazyWithTexts(() => import('./document/document-viewer.tsx'));
const TextViewer = lazyWithTexts(() => import('./text/text-viewer.tsx'));

/** The view that the user has just opened loads first. */
const preloadDelayMs = 1000;

/** Only the main window has this. Others show the file in a window of its own already. */
export const fileWindowsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.fileWindows',
  viewerActions: [{ id: 'window', component: WindowAction }],
};

export const viewersContribution: WorkbenchContribution = {
  id: 'workbench.contrib.viewers',
  activate() {
    // These two are small, and each would delay the first document, which is never on the first page. The frame and its
    // libraries are not loaded.
    let timer: ReturnType<typeof setTimeout> | undefined;
    const stop = mainNavigation.subscribe(() => {
      stop();
      timer = setTimeout(
        () => void Promise.all([FileTab.preload(), DocumentViewer.preload()]),
        preloadDelayMs,
      );
    });
    return () => {
      stop();
      clearTimeout(timer);
    };
  },
  panelTabs: [
    {
      kind: 'files',
      title: 'fileTree.title',
      icon: FolderTree,
      isListed: true,
      component: lazyWithTexts(() => import('./tree/file-tree-tab.tsx')),
    },
    {
      kind: 'file',
      title: 'viewer.file',
      icon: File,
      iconOf: ({ id }) => iconOfFile(id),
      component: FileTab,
    },
  ],
  viewerActions: [{ id: 'open', component: OpenActions }],
  // Where several viewers fit a file, the first is the default and the toolbar offers the others.
  fileViewers: [
    {
      id: 'document',
      title: 'viewer.preview',
      extensions: ['docx', 'docm', 'dotx', 'xlsx', 'xlsm', 'xltx', 'pptx', 'pptm', 'ppsx', 'pdf'],
      component: DocumentViewer,
    },
    {
      id: 'markdown',
      title: 'viewer.preview',
      extensions: ['md', 'markdown'],
      component: lazyWithTexts(() => import('./text/markdown-viewer.tsx')),
    },
    {
      id: 'table',
      title: 'viewer.table',
      extensions: ['csv', 'tsv'],
      component: lazyWithTexts(() => import('./text/table-viewer.tsx')),
    },
    {
      id: 'html',
      title: 'viewer.preview',
      extensions: ['html', 'htm'],
      component: lazyWithTexts(() => import('./html-viewer.tsx')),
    },
    {
      id: 'picture',
      title: 'viewer.preview',
      extensions: [
        'png',
        'apng',
        'jpg',
        'jpeg',
        'gif',
        'webp',
        'avif',
        'bmp',
        'svg',
        'tif',
        'tiff',
      ],
      component: lazyWithTexts(() => import('./media/picture-viewer.tsx')),
    },
    {
      id: 'player',
      title: 'viewer.preview',
      extensions: [
        'mp4',
        'm4v',
        'mov',
        'webm',
        'mkv',
        'ogv',
        'mp3',
        'wav',
        'm4a',
        'aac',
        'ogg',
        'opus',
        'flac',
      ],
      component: lazyWithTexts(() => import('./media/player.tsx')),
    },
    {
      id: 'source',
      title: 'viewer.source',
      extensions: ['md', 'markdown', 'csv', 'tsv', 'html', 'htm', 'svg'],
      component: TextViewer,
    },
    {
      id: 'builtin',
      title: 'viewer.source',
      extensions: [],
      fallback: true,
      component: TextViewer,
    },
  ],
};
