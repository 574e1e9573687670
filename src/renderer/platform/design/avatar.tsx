import { Avatar as Primitive } from 'radix-ui';

interface AvatarProps {
  name: string;
  imageUrl?: string | null;
  size?: number;
}

/** Shows a user's picture, or their initial until the picture has loaded. */
export function Avatar({ name, imageUrl, size = 28 }: AvatarProps) {
  const [first] = Array.from(new Intl.Segmenter().segment(name.trim()));
  return (
    <Primitive.Root
      className="inline-flex shrink-0 items-center justify-center overflow-hidden rounded-full bg-accent-soft font-medium text-accent"
      style={{ width: size, height: size, fontSize: size * 0.45 }}
      aria-hidden
    >
      {imageUrl && <Primitive.Image src={imageUrl} alt="" className="size-full object-cover" />}
      {/* Generated content, so that the letter is not part of the visible label of a button. */}
      <Primitive.Fallback
        data-initial={first?.segment.toUpperCase()}
        className="before:content-[attr(data-initial)]"
      />
    </Primitive.Root>
  );
}
