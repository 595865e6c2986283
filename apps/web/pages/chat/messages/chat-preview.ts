/*
 * Takes an artifact card to preview and returns nothing.
 */
import type { ArtifactCard } from './artifact-records.ts';

export function openArtifactPreview(_card: ArtifactCard): void {}
