import type { ComponentType } from 'react';
import type { WatchedFile } from '#shared/files/viewed-files.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import type { AnnotationTarget, PreviewReference } from '../annotations/reference.ts';
import type { ViewerToolbarHost } from './toolbar-host.ts';

export interface ViewedFile {
  /** The conversation that gives access to the file. */
  subChatId: string;
  path: string;
  name: string;
}

export interface ViewerPages {
  current: number;
  total: number;
  goTo: (page: number) => void;
}

export interface FileViewerProps {
  /** Its `version` changes when the file does. The viewer then reloads and keeps its position. */
  file: ViewedFile & Extract<WatchedFile, { state: 'ready' }>;
  toolbar: ViewerToolbarHost;
  /** An annotation whose place the viewer should scroll to. */
  focused?: PreviewReference;
  /** Reports what the user has selected, or undefined once nothing is. */
  onMark: (target: AnnotationTarget | undefined) => void;
  onPages: (pages: ViewerPages | undefined) => void;
}

export interface FileViewer {
  id: string;
  title: LabelKey;
  extensions: string[];
  /** Marks the viewer for files that no other viewer matches. */
  fallback?: boolean;
  /** Use `lazy`, so that the viewer's code loads with the first such file. */
  component: ComponentType<FileViewerProps>;
}

/** A control at the right end of every viewer's toolbar. */
export interface ViewerAction {
  id: string;
  component: ComponentType<{ file: ViewedFile }>;
}
