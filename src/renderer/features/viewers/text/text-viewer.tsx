import { LanguageDescription } from '@codemirror/language';
import { languages } from '@codemirror/language-data';
import { unifiedMergeView } from '@codemirror/merge';
import { Compartment, EditorState, StateEffect, type Extension } from '@codemirror/state';
import { Decoration, EditorView, lineNumbers } from '@codemirror/view';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import {
  maxQuoteLength,
  sourceOfFile,
  type AnnotationTarget,
} from '#renderer/platform/annotations/reference.ts';
import {
  useSourceTextAnnotationAdapter,
  type TextSpan,
} from '#renderer/platform/annotations/source-text-adapter.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { ViewerNotice } from '#renderer/platform/viewers/viewer-states.tsx';
import type { FileViewerProps } from '#renderer/platform/workbench/viewer-types.ts';
import { editorTheme } from './editor-theme.ts';
import { FileText, type TextVersions } from './file-text.tsx';

const differences = new Compartment();
const highlight = new Compartment();

/** Shows text and code, and on request what its last change was. */
export default function TextViewer(props: FileViewerProps) {
  return <FileText file={props.file}>{(versions) => <Source {...props} {...versions} />}</FileText>;
}

function Source({ file, focused, onMark, previous, ...versions }: FileViewerProps & TextVersions) {
  // The editor counts a line break as one character, and annotations use its offsets.
  const text = versions.text.replaceAll(/\r\n?/g, '\n');
  const { path, name } = file;
  const { rootRef, observeContent, focusedSpan } = useSourceTextAnnotationAdapter(
    sourceOfFile(path).id,
    text,
    focused,
  );
  const editor = useRef<EditorView>(undefined);
  const [showsChanges, setShowsChanges] = useState(false);
  const mark = useEffectEvent(onMark);

  useEffect(() => {
    const view = createEditor(rootRef.current!, name, (target) => mark(target));
    editor.current = view;
    observeContent({ element: view.contentDOM, rectsOf: (span) => rectsOf(view, span) });
    return () => view.destroy();
  }, [rootRef, observeContent, name]);

  useEffect(() => {
    const view = editor.current!;
    const { scrollTop } = view.scrollDOM;
    view.dispatch({
      changes: { from: 0, to: view.state.doc.length, insert: text },
      selection: { anchor: 0 },
      // The comparison reads the document when it is added, so it is removed first.
      effects: [differences.reconfigure([]), highlight.reconfigure([])],
    });
    if (showsChanges && previous !== undefined) {
      view.dispatch({ effects: differences.reconfigure(compareWith(previous)) });
    }
    view.requestMeasure({
      read: () => {},
      write: () => view.scrollDOM.scrollTo({ top: scrollTop }),
    });
  }, [name, text, previous, showsChanges]);

  useEffect(() => {
    if (!focusedSpan) return;
    const { from, to } = focusedSpan;
    const marked = Decoration.set(Decoration.mark({ class: 'cm-annotation' }).range(from, to));
    editor.current!.dispatch({
      effects: [
        highlight.reconfigure(EditorView.decorations.of(marked)),
        EditorView.scrollIntoView(from, { y: 'center' }),
      ],
    });
  }, [focusedSpan]);

  return (
    <>
      {previous !== undefined && (
        <ViewerNotice
          action={
            <Button kind="quiet" size="small" onClick={() => setShowsChanges(!showsChanges)}>
              {t(showsChanges ? 'viewer.hideChanges' : 'viewer.showChanges')}
            </Button>
          }
        >
          {t('viewer.changed')}
        </ViewerNotice>
      )}
      <div ref={rootRef} className="selectable min-h-0 flex-1 font-mono" />
    </>
  );
}

function createEditor(
  parent: HTMLElement,
  name: string,
  onMark: (target: AnnotationTarget | undefined) => void,
): EditorView {
  const view = new EditorView({
    parent,
    extensions: [
      editorTheme,
      lineNumbers(),
      EditorView.lineWrapping,
      EditorState.readOnly.of(true),
      EditorView.contentAttributes.of({ 'aria-label': name, tabindex: '0' }),
      EditorState.phrases.of({ '$ unchanged lines': t('viewer.unchangedLines') }),
      EditorView.updateListener.of(
        ({ selectionSet, state }) => selectionSet && onMark(selectedTarget(state)),
      ),
      differences.of([]),
      highlight.of([]),
    ],
  });
  // Without its language, the text is still readable.
  LanguageDescription.matchFilename(languages, name)
    ?.load()
    .then((language) => view.dispatch({ effects: StateEffect.appendConfig.of(language) }))
    .catch(() => {});
  return view;
}

function compareWith(original: string): Extension {
  return unifiedMergeView({
    original,
    mergeControls: false,
    gutter: false,
    collapseUnchanged: { margin: 3 },
    // With the default limit, many small changes in a long file merge into one.
    diffConfig: { scanLimit: 1e6, timeout: 1000 },
  });
}

function selectedTarget({ selection, doc }: EditorState): AnnotationTarget | undefined {
  const { from: start, to } = selection.main;
  const quote = doc.sliceString(start, Math.min(to, start + maxQuoteLength));
  if (!quote.trim()) return undefined;
  return {
    kind: 'text',
    referenceSpace: 'source-text',
    start,
    line: doc.lineAt(start).number,
    quote,
  };
}

function rectsOf(view: EditorView, { from, to }: TextSpan): DOMRect[] {
  const [start, end] = [view.domAtPos(from), view.domAtPos(to)];
  const range = new Range();
  range.setStart(start.node, start.offset);
  range.setEnd(end.node, end.offset);
  return [...range.getClientRects()];
}
