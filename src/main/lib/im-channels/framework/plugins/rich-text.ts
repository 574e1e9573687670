/** Formatted text that every platform can show in its own way. */
export type RichTextNode =
  | { type: 'paragraph'; children: RichTextNode[] }
  | { type: 'text'; text: string; bold?: boolean; italic?: boolean; strike?: boolean }
  | { type: 'link'; url: string; children: RichTextNode[] }
  | { type: 'code'; text: string; language?: string }
  | { type: 'list'; ordered: boolean; items: RichTextListItem[] }
  | RichTextListItem
  | { type: 'quote'; children: RichTextNode[] };

export interface RichTextListItem {
  type: 'list-item';
  children: RichTextNode[];
}

export interface RichTextDocument {
  children: RichTextNode[];
  plainTextFallback: string;
}
