import type { Glyph, Path } from 'fontkit/core';
import {
  appendBezierCurve,
  closePath,
  concatTransformationMatrix,
  drawObject,
  fill,
  lineTo,
  moveTo,
  type PDFDocument,
  PDFName,
  type PDFOperator,
  type PDFPage,
  type PDFRef,
  popGraphicsState,
  pushGraphicsState,
} from 'pdf-lib';

/** Draws a glyph with its origin at this point. */
export type DrawGlyph = (page: PDFPage, glyph: Glyph, x: number, y: number, scale: number) => void;

/** The outlines of one font in one PDF. Each is written into the file once, however often it is drawn. */
export function glyphOutlines({ context }: PDFDocument): DrawGlyph {
  const written = new Map<number, PDFRef>();

  function write({ id, path }: Glyph): PDFRef {
    const { minX, minY, maxX, maxY } = path.cbox;
    const outline = context.formXObject([...operators(path), fill()], { BBox: context.obj([minX, minY, maxX, maxY]) });
    const ref = context.register(outline);
    written.set(id, ref);
    return ref;
  }

  return (page, glyph, x, y, scale) => {
    if (glyph.path.commands.length === 0) return;
    const name = PDFName.of(`Glyph${glyph.id}`);
    page.node.setXObject(name, written.get(glyph.id) ?? write(glyph));
    page.pushOperators(
      pushGraphicsState(),
      concatTransformationMatrix(scale, 0, 0, scale, x, y),
      drawObject(name),
      popGraphicsState(),
    );
  };
}

/** PDFs know curves with two control points only; those of the font have one. */
function operators({ commands }: Path): PDFOperator[] {
  let [fromX, fromY] = [0, 0];
  return commands.map(({ command, args }) => {
    const [x = 0, y = 0, toX = 0, toY = 0, endX = 0, endY = 0] = args;
    const [startX, startY] = [fromX, fromY];
    [fromX = 0, fromY = 0] = args.slice(-2);
    if (command === 'moveTo') return moveTo(x, y);
    if (command === 'lineTo') return lineTo(x, y);
    if (command === 'closePath') return closePath();
    if (command === 'bezierCurveTo') return appendBezierCurve(x, y, toX, toY, endX, endY);
    const towards = (from: number, control: number) => from + ((control - from) * 2) / 3;
    return appendBezierCurve(towards(startX, x), towards(startY, y), towards(toX, x), towards(toY, y), toX, toY);
  });
}
