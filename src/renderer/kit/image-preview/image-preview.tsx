/*
 * Shows one picture at a time in a dialog, with stepping, zooming, dragging and saving. The outer
 * component holds the id in view, which leads to an image; reading that image yields an address,
 * and the address goes to the stage that draws it. The stage stores what the user asked for as
 * scale and offset, and derives what is drawn from that, the picture's own size and the measured
 * viewport while rendering. It is keyed by image id, so another picture starts fitted and centred.
 */
import './image-preview.css';
import {
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { useTranslator } from '#renderer/foundation';
import { Button, TooltipButton } from '../button.tsx';
import { Dialog } from '../dialog.tsx';
import type { Size } from '../geometry.ts';
import { Spinner } from '../loading.tsx';
import {
  ChevronIcon,
  ChevronLeftIcon,
  DownloadIcon,
  ZoomInIcon,
  ZoomOutIcon,
} from '../named-icons.ts';
import { saveFile } from '../save-file.ts';
import type { ImagePreviewOptions, PreviewImage } from './image-preview-host.tsx';
import { ImageStrip } from './image-strip.tsx';
import { clampOffset, clampZoom, fitScale, type Offset, wheelPixels, zoomRange } from './zoom.ts';

/**
 * The factor for one press of a zoom button: 100% becomes 125%, and zooming out divides by the
 * same number to return to 100%.
 */
const STEP = 1.25;
/**
 * Wheel pixels that change the scale by a factor of e while Ctrl is down. Browsers report a
 * trackpad pinch that way, too.
 */
const PINCH = 300;
/** A press that moves less than this is a click. */
const DRAG_START = 3;
/**
 * Offsets count from the middle of the viewport, so zero means centred.
 */
const CENTRE: Offset = { x: 0, y: 0 };

/**
 * The outcome of a finished read, kept with its image so that one left over from another image can
 * be told apart.
 */
interface Source {
  image: PreviewImage;
  /** The picture's address; nothing for one that can't be shown. */
  address?: string | undefined;
}

/** The picture's data; nothing while it is read. */
function useSource(image: PreviewImage) {
  const [source, setSource] = useState<Source>();
  // Its value is never shown; changing it makes the effect run again for the same image.
  const [attempt, setAttempt] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt reads it again
  useEffect(() => {
    // A read can't be called off. Clearing this flag on cleanup makes a late answer for an earlier
    // image or attempt go unheard.
    let isCurrent = true;
    const show = (address?: string) => {
      if (isCurrent) setSource({ image, address });
    };
    // A rejected read ends like one without data: a source with no address, which shows the error.
    image.read().then(show, () => show());
    return () => {
      isCurrent = false;
    };
  }, [image, attempt]);
  // Right after a change of image the state still holds the previous one's source. Comparing the
  // image objects hides it in that very render, before the effect runs.
  return {
    source: source?.image === image ? source : undefined,
    // For data that was read but can't be drawn: the address goes, and the error takes the stage's
    // place.
    fail: () => setSource({ image }),
    retry: () => {
      // Without a source the spinner returns while the new attempt runs.
      setSource(undefined);
      setAttempt(attempt + 1);
    },
  };
}

interface ImagePreviewDialogProps {
  preview: ImagePreviewOptions;
  onClose(): void;
}

/** Pictures, one at a time, as large as one wants them. */
export default function ImagePreviewDialog({ preview, onClose }: ImagePreviewDialogProps) {
  const [selectedId, setSelectedId] = useState(preview.selectedId);
  const { images } = preview;
  // An unknown id gives -1 and so no image, and then no dialog is drawn.
  const index = images.findIndex(({ id }) => id === selectedId);
  const image = images[index];
  // Indexes beyond either end find no image and are ignored, so the arrow keys need no check of
  // their own: at index 0, the left key asks for -1 and nothing happens.
  const show = (next: number) => {
    const other = images[next];
    if (!other) return;
    setSelectedId(other.id);
    preview.onSelect?.(other.id);
  };
  const handleKey = (event: KeyboardEvent) => {
    // The page behind it hears nothing.
    event.stopPropagation();
    if (event.key === 'ArrowLeft') show(index - 1);
    if (event.key === 'ArrowRight') show(index + 1);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it hears the keys of the dialog in it
    <div onKeyDown={handleKey}>
      {image && (
        <ImageDialog
          image={image}
          actions={preview.actions?.(image)}
          strip={
            images.length > 1 &&
            preview.drawSmall && (
              <ImageStrip
                images={images}
                selectedId={image.id}
                onSelect={(id) => show(images.findIndex((other) => other.id === id))}
                draw={preview.drawSmall}
              />
            )
          }
          onClose={onClose}
        >
          {images.length > 1 && <Steps index={index} count={images.length} onShow={show} />}
        </ImageDialog>
      )}
    </div>
  );
}

function Steps(props: { index: number; count: number; onShow(index: number): void }) {
  const { t } = useTranslator();
  const { index, count, onShow } = props;
  return (
    <>
      <TooltipButton
        className="icon-btn"
        tooltip={t('chat.imagePreview.previous')}
        disabled={index === 0}
        onClick={() => onShow(index - 1)}
      >
        <ChevronLeftIcon />
      </TooltipButton>
      <span className="image-preview-figure">
        {t('chat.imagePreview.position', { current: index + 1, total: count })}
      </span>
      <TooltipButton
        className="icon-btn"
        tooltip={t('chat.imagePreview.next')}
        disabled={index === count - 1}
        onClick={() => onShow(index + 1)}
      >
        <ChevronIcon />
      </TooltipButton>
    </>
  );
}

/**
 * Chooses between three states: an address shows the stage, a source without one the error with a
 * retry button, and no source the spinner. The step buttons stand in all three, so one can move
 * past a picture that fails.
 */
function ImageDialog(props: {
  image: PreviewImage;
  actions: ReactNode;
  /** Above the picture. */
  strip: ReactNode;
  onClose(): void;
  children: ReactNode;
}) {
  const { t } = useTranslator();
  const { image, actions, strip, onClose, children } = props;
  const { source, fail, retry } = useSource(image);
  const address = source?.address;
  return (
    <Dialog
      className="image-preview"
      title={image.name}
      initialFocus="dialog"
      headerActions={
        <>
          {actions}
          {address && image.fileName && (
            <TooltipButton
              className="icon-btn"
              tooltip={t('chat.imagePreview.download')}
              onClick={() => saveFile(address, image.fileName ?? '')}
            >
              <DownloadIcon />
            </TooltipButton>
          )}
        </>
      }
      onClose={onClose}
    >
      {strip}
      {address ? (
        <Stage key={image.id} name={image.name} address={address} onFail={fail} onClose={onClose}>
          {children}
        </Stage>
      ) : (
        <>
          <div className="image-preview-viewport" role="status">
            {source ? t('chat.imagePreview.error') : <Spinner />}
            {source && <Button onClick={retry}>{t('chat.imagePreview.retry')}</Button>}
          </div>
          <footer className="image-preview-controls">{children}</footer>
        </>
      )}
    </Dialog>
  );
}

interface StageProps {
  name: string;
  address: string;
  onFail(): void;
  onClose(): void;
  children: ReactNode;
}

/** The picture, which can be zoomed and dragged, with what does it below. */
function Stage({ name, address, onFail, onClose, children }: StageProps) {
  const { t } = useTranslator();
  const viewport = useRef<HTMLDivElement>(null);
  // Zero until the layout effect has measured the viewport.
  const [room, setRoom] = useState<Size>({ width: 0, height: 0 });
  const [natural, setNatural] = useState<Size>();
  /** The chosen scale; nothing while the whole picture is shown. */
  const [chosen, setChosen] = useState<number>();
  // The position asked for, which may lie too far out; what is drawn is the clamped place below.
  const [offset, setOffset] = useState(CENTRE);

  const fit = natural ? fitScale(natural, room) : 1;
  // Without a chosen scale the zoom follows the fit as the window changes. A chosen one is clamped
  // again, since the lower limit depends on the fit.
  const zoom = chosen === undefined ? fit : clampZoom(chosen, fit);
  const drawn = natural && { width: natural.width * zoom, height: natural.height * zoom };
  // Dragging and scrolling go on from this place, not from the raw offset, so excess doesn't pile
  // up. With a limit of 568, an offset of 700 is drawn at 568, and scrolling back by 10 gives 558
  // at once.
  const place = drawn ? clampOffset(offset, drawn, room) : CENTRE;
  const { least, most } = zoomRange(fit);
  const { drag, isDragging } = useDragOffset(place, setOffset);

  // Measures before the first paint, then again whenever the element changes size.
  useLayoutEffect(() => {
    const element = viewport.current;
    if (!element) return;
    const measure = () => setRoom({ width: element.clientWidth, height: element.clientHeight });
    measure();
    const sizes = new ResizeObserver(measure);
    sizes.observe(element);
    return () => sizes.disconnect();
  }, []);

  // The listener is attached once, yet an effect event sees the zoom, place and room of the latest
  // render.
  const turn = useEffectEvent((event: WheelEvent) => {
    event.preventDefault();
    const { x, y } = wheelPixels(event, room);
    // The exponential makes opposite turns cancel out: from 100%, -30 pixels give about 110.5%,
    // and +30 lead back to 100%.
    if (event.ctrlKey) setChosen(clampZoom(zoom * Math.exp(-y / PINCH), fit));
    else setOffset({ x: place.x - x, y: place.y - y });
  });
  useEffect(() => {
    const element = viewport.current;
    const listener = (event: WheelEvent) => turn(event);
    // React's own listeners can't keep the page from scrolling.
    element?.addEventListener('wheel', listener, { passive: false });
    return () => element?.removeEventListener('wheel', listener);
  }, []);

  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: Escape closes it, too */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: see above */}
      <div
        ref={viewport}
        className="image-preview-viewport"
        onClick={(event) => event.target === event.currentTarget && onClose()}
      >
        <img
          src={address}
          alt={name}
          draggable={false}
          data-dragging={isDragging || undefined}
          style={{ ...drawn, translate: `${place.x}px ${place.y}px` }}
          onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
            // A drawing without a size of its own fills the room.
            setNatural(
              naturalWidth && naturalHeight ? { width: naturalWidth, height: naturalHeight } : room,
            )
          }
          onError={onFail}
          {...drag}
        />
      </div>
      <footer className="image-preview-controls">
        {children}
        <TooltipButton
          className="icon-btn"
          tooltip={t('menu.zoomOut')}
          disabled={!natural || zoom <= least}
          onClick={() => setChosen(clampZoom(zoom / STEP, fit))}
        >
          <ZoomOutIcon />
        </TooltipButton>
        <span className="image-preview-figure">{Math.round(zoom * 100)}%</span>
        <TooltipButton
          className="icon-btn"
          tooltip={t('menu.zoomIn')}
          disabled={!natural || zoom >= most}
          onClick={() => setChosen(clampZoom(zoom * STEP, fit))}
        >
          <ZoomInIcon />
        </TooltipButton>
        <Button
          variant="ghost"
          size="sm"
          disabled={!natural}
          onClick={() => {
            // Clearing the choice, instead of storing the present fit, lets the picture go on
            // following the window's size.
            setChosen(undefined);
            setOffset(CENTRE);
          }}
        >
          {t('chat.imagePreview.fit')}
        </Button>
      </footer>
    </>
  );
}

/** Moves something along with the pointer. */
function useDragOffset(place: Offset, move: (offset: Offset) => void) {
  // Where the pointer and the picture were at the press. Moves are measured from there, not added
  // up: pressed at (100, 100) with the picture centred, a pointer at (104, 103) puts it at (4, 3).
  const [start, setStart] = useState<{ pointer: Offset; place: Offset }>();
  const [isDragging, setDragging] = useState(false);
  const end = () => {
    setStart(undefined);
    setDragging(false);
  };
  return {
    isDragging,
    drag: {
      onPointerDown(event: PointerEvent) {
        // A press during a running drag is ignored, so the starting point stays put.
        if (event.button !== 0 || !event.isPrimary || start) return;
        // With the capture, moves still arrive when the pointer leaves the picture. Releasing the
        // button or a cancelled pointer ends the capture, and thereby the drag.
        event.currentTarget.setPointerCapture(event.pointerId);
        setStart({ pointer: { x: event.clientX, y: event.clientY }, place });
      },
      onPointerMove({ clientX, clientY }: PointerEvent) {
        if (!start) return;
        const x = clientX - start.pointer.x;
        const y = clientY - start.pointer.y;
        // The threshold counts until the drag has begun; afterwards the picture can also return to
        // within three pixels of its start.
        if (!isDragging && Math.hypot(x, y) <= DRAG_START) return;
        setDragging(true);
        move({ x: start.place.x + x, y: start.place.y + y });
      },
      // The click that ends it goes to the picture, which does nothing with it.
      onLostPointerCapture: end,
    },
  };
}
