import type { MermaidConfig } from 'mermaid';

export interface DiagramRequest {
  id: number;
  code: string;
  config: MermaidConfig;
  fontFamily: string;
  /** The file of the font "Inter". */
  font: Blob;
}

/** The frame sends one without an id when it is ready. Without a drawing, the diagram is invalid. */
export interface DiagramAnswer {
  id?: number;
  drawing?: { svg: string; width: number; height: number };
}
