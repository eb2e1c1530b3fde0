import { readToolResultChunkTool } from '../sessions/artifacts/read-tool-result-chunk.ts';
import type { ToolRecordView } from '../conversation/tool-ports.ts';
import { ApplyPatchTool } from './apply-patch.ts';
import { DeleteFileTool } from './delete-file.ts';
import { EditFileTool, MultiEditTool } from './edit-file.ts';
import { GlobFilesTool, ListFilesTool } from './find-files.ts';
import { GrepFilesTool } from './grep-files.ts';
import { ViewImageTool } from './image/view-image.ts';
import { ReadFileTool } from './read-file.ts';
import { CopyPathTool } from './transfer/copy-path.ts';
import { ExtractArchiveTool } from './transfer/extract-archive.ts';
import { MoveFileTool } from './transfer/move-file.ts';
import { WriteFileTool } from './write-file.ts';

/** What every agent has, whatever else the host can do. */
export const createFileTools = (): ToolRecordView[] => [
  new ReadFileTool(),
  new ViewImageTool(),
  new ListFilesTool(),
  new GlobFilesTool(),
  new GrepFilesTool(),
  new WriteFileTool(),
  new EditFileTool(),
  new MultiEditTool(),
  new ApplyPatchTool(),
  new MoveFileTool(),
  new CopyPathTool(),
  new ExtractArchiveTool(),
  new DeleteFileTool(),
  readToolResultChunkTool,
];
