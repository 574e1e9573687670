import { Avatar as Primitive } from 'radix-ui';
import { classNames } from './class-names.ts';

interface AvatarProps {
  /** An initial or an emoji. */
  glyph: string;
  glyphClassName?: string;
  colors: { background: string; borderColor: string; color: string };
  imageUrl?: string | null;
  size?: number;
}

/** Shows a user's picture, or their glyph until the picture has loaded. */
export function Avatar({ glyph, glyphClassName, colors, imageUrl, size = 28 }: AvatarProps) {
  return (
    <Primitive.Root
      className="inline-flex shrink-0 items-center justify-center overflow-hidden rounded-full border"
      style={{ ...colors, width: size, height: size, fontSize: size * 0.45 }}
      aria-hidden
    >
      {imageUrl && <Primitive.Image src={imageUrl} alt="" className="size-full object-cover" />}
      {/* Generated content, so that the glyph is not part of the visible label of a button. */}
      <Primitive.Fallback
        data-glyph={glyph}
        className={classNames('before:content-[attr(data-glyph)]', glyphClassName)}
      />
    </Primitive.Root>
  );
}
