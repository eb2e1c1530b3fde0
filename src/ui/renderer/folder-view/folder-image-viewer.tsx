/*
 * Shows an image either fitted to its pane or at a chosen scale, with buttons for zooming. The
 * zoom state is 'fit' or a factor of the natural size, which becomes known when the image has
 * loaded. A double click switches between fit and 100%.
 */
import { useState } from 'react';
import { useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import { Icon } from '../kit/icon.tsx';

/**
 * The two steps cancel out, 1.25 × 0.8 = 1, so a step in and a step out lead back to the same
 * scale unless a limit cut one of them short.
 */
const STEP_IN = 1.25;
const STEP_OUT = 0.8;
const MIN = 0.1;
const MAX = 8;

export type ImageZoom = 'fit' | number;

/**
 * Fit counts as 1, whatever size the image is drawn at, so the first step in gives 125%. The
 * result stays between 10% and 800%.
 */
export const zoomedBy = (zoom: ImageZoom, factor: number): number =>
  Math.min(MAX, Math.max(MIN, (zoom === 'fit' ? 1 : zoom) * factor));

export function FolderImageViewer({ src, alt }: { src: string; alt: string }) {
  const { t } = useI18n();
  const [zoom, setZoom] = useState<ImageZoom>('fit');
  // Undefined until the first load; until then no size is displayed and a chosen scale sets no
  // width or height.
  const [size, setSize] = useState<{ width: number; height: number }>();
  const isFit = zoom === 'fit';
  return (
    <div data-testid="folder-image-viewer" className="flex size-full min-h-0 flex-col">
      <div className="flex h-9 shrink-0 items-center gap-1 border-b border-border-subtle px-2 text-meta">
        <Button size="sm" variant="ghost" className="px-2!" aria-pressed={isFit} onClick={() => setZoom('fit')}>
          {t('folderView.imageFit')}
        </Button>
        <Button
          size="icon-xs"
          variant="ghost"
          aria-label={t('folderView.imageZoomOut')}
          onClick={() => setZoom(zoomedBy(zoom, STEP_OUT))}
        >
          <Icon name="zoomOut" />
        </Button>
        <Button
          size="icon-xs"
          variant="ghost"
          aria-label={t('folderView.imageZoomIn')}
          onClick={() => setZoom(zoomedBy(zoom, STEP_IN))}
        >
          <Icon name="zoomIn" />
        </Button>
        <span data-testid="folder-image-zoom" aria-live="polite" className="px-1 tabular-nums">
          {isFit ? t('folderView.imageFitShort') : `${Math.round(zoom * 100)}%`}
        </span>
        <span className="flex-1" />
        {size && <span className="text-muted-foreground tabular-nums">{`${size.width} × ${size.height}`}</span>}
      </div>
      <div className="grid min-h-0 flex-1 place-items-center overflow-auto p-3">
        <img
          src={src}
          alt={alt}
          title={t('folderView.imageDoubleClick')}
          referrerPolicy="no-referrer"
          draggable={false}
          onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) => setSize({ width, height })}
          onDoubleClick={() => setZoom(isFit ? 1 : 'fit')}
          className={isFit ? 'max-h-full max-w-full object-contain' : 'max-w-none'}
          style={!isFit && size ? { width: size.width * zoom, height: size.height * zoom } : undefined}
        />
      </div>
    </div>
  );
}
