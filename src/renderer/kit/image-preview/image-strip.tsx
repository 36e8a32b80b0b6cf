import './image-strip.css';
import type { ReactNode } from 'react';
import { useTranslator } from '#renderer/foundation';
import { TooltipButton } from '../button.tsx';

interface ImageStripProps<Image> {
  images: readonly Image[];
  selectedId: string;
  onSelect(id: string): void;
  /** Draws an image as large as there is room. */
  draw(image: Image): ReactNode;
}

/** Several pictures beside one another, to choose the one that is shown large. */
export function ImageStrip<Image extends { id: string; name: string }>(
  props: ImageStripProps<Image>,
) {
  const { images, selectedId, onSelect, draw } = props;
  const { t } = useTranslator();
  return (
    <nav className="image-strip" aria-label={t('chat.imagePreview.title')}>
      {images.map((image) => (
        <TooltipButton
          key={image.id}
          tooltip={image.name}
          aria-current={image.id === selectedId || undefined}
          onClick={() => onSelect(image.id)}
        >
          {draw(image)}
        </TooltipButton>
      ))}
    </nav>
  );
}
