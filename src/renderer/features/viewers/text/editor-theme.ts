import { HighlightStyle, syntaxHighlighting } from '@codemirror/language';
import { EditorView } from '@codemirror/view';
import { tags } from '@lezer/highlight';

const colors = HighlightStyle.define([
  { tag: [tags.keyword, tags.typeName], color: 'var(--code-keyword)' },
  { tag: [tags.string, tags.regexp, tags.inserted], color: 'var(--code-string)' },
  { tag: [tags.number, tags.bool, tags.null, tags.deleted], color: 'var(--code-number)' },
  {
    tag: [tags.propertyName, tags.tagName, tags.link, tags.function(tags.variableName)],
    color: 'var(--code-name)',
  },
  { tag: tags.heading, color: 'var(--code-name)', fontWeight: '600' },
  { tag: [tags.comment, tags.meta], color: 'var(--code-comment)' },
]);

const layout = EditorView.theme({
  '&': { height: '100%', fontSize: '13px' },
  '&.cm-focused': { outline: 'none' },
  '.cm-content': { padding: '12px 0 128px', outline: 'none' },
  '.cm-line': { padding: '0 16px 0 8px' },
  '.cm-gutters': { background: 'var(--canvas)', color: 'var(--faint)', border: 'none' },
  '.cm-lineNumbers .cm-gutterElement': { padding: '0 8px 0 16px' },
  '.cm-scroller': { fontFamily: 'inherit', lineHeight: '20px' },
  '.cm-annotation': { background: 'var(--warning-soft)' },
  '.cm-deletedChunk': { background: 'var(--danger-soft)', paddingLeft: '8px' },
  '&.cm-merge-b .cm-changedLine': { background: 'var(--success-soft)' },
  '&.cm-merge-b .cm-deletedChunk .cm-deletedText': {
    background: 'none',
    textDecoration: 'line-through',
  },
  '.cm-collapsedLines': { background: 'var(--sunken)', color: 'var(--muted)' },
});

export const editorTheme = [layout, syntaxHighlighting(colors)];
