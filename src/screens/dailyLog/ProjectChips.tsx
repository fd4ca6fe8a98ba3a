/*
 * Draws locations as a row of chips that scrolls sideways, and brings the selected one into view.
 * The chips report their x position as they are laid out, and an effect scrolls to the stored
 * position when the selection or the layout changes. The selection itself belongs to the caller,
 * which learns of a press through onSelect.
 */
import { useEffect, useRef, useState } from 'react';
import { ScrollView, StyleSheet, useWindowDimensions } from 'react-native';
import { materialSheetStyles } from '@/components/materials/materialSheetStyles';
import { Pressable } from '@/components/Pressable';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import type { AssignedProject, SiteRow } from '@/services/fieldWork/assignedProjects';

/** Of the chip beside a long one, so that the row is seen to go on. */
const NEXT_IN_SIGHT = 36;

interface ProjectChipsProps {
  projects: readonly SiteRow[];
  selectedId: string | null;
  onSelect(id: string): void;
  disabled?: boolean;
}

/**
 * Turns assigned projects into the row shape that the chips take, with id renamed to _id.
 */
export const rowsOf = (sites: readonly AssignedProject[]): SiteRow[] =>
  sites.map(({ id, name }) => ({ _id: id, name }));

/** One row of locations, which scrolls so that the selected one is in sight. */
export function ProjectChips({ projects, selectedId, onSelect, disabled = false }: ProjectChipsProps) {
  const { copy } = useMobileCopy();
  const { width: windowWidth, fontScale } = useWindowDimensions();
  const [width, setWidth] = useState(windowWidth - 32);
  const [contentWidth, setContentWidth] = useState(0);
  const row = useRef<ScrollView>(null);
  // The x position of each chip by its id. It is a ref because a new position should not cause a
  // render.
  const places = useRef(new Map<string, number>());

  // biome-ignore lint/correctness/useExhaustiveDependencies: the widths and the letters' size move the chips
  useEffect(() => {
    // Waits a frame so that the chips' onLayout can record their places before they are looked up.
    const frame = requestAnimationFrame(() => {
      const x = selectedId === null ? undefined : places.current.get(selectedId);
      // Nothing scrolls while no location is selected or the selected chip has not been measured.
      if (x !== undefined) row.current?.scrollTo({ x, animated: false });
    });
    // Drops a scroll still waiting when the selection changes again or the row goes away.
    return () => cancelAnimationFrame(frame);
  }, [selectedId, width, contentWidth, fontScale]);

  // With several chips the widest may take the row less 36 points: 292 of 328, so part of its
  // neighbour shows. A lone chip may fill the row.
  return (
    <ScrollView
      ref={row}
      horizontal
      keyboardShouldPersistTaps="handled"
      onContentSizeChange={setContentWidth}
      onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}
      showsHorizontalScrollIndicator={false}
      style={styles.row}
      contentContainerStyle={styles.chips}
    >
      {projects.map(({ _id: id, ...site }) => {
        // An empty name gets a general label, so the chip is neither blank nor silent to a screen
        // reader.
        const name = site.name || copy('Loc de muncă');
        const isSelected = id === selectedId;
        return (
          <Pressable
            key={id}
            accessibilityRole="button"
            accessibilityLabel={name}
            aria-selected={isSelected}
            disabled={disabled}
            onLayout={({ nativeEvent }) => places.current.set(id, nativeEvent.layout.x)}
            onPress={() => onSelect(id)}
            style={({ pressed }) => [
              materialSheetStyles.chip,
              { maxWidth: projects.length > 1 ? width - NEXT_IN_SIGHT : width },
              isSelected && materialSheetStyles.selectedChip,
              pressed && layout.pressed,
            ]}
          >
            <FontScaleText style={type.body}>{name}</FontScaleText>
          </Pressable>
        );
      })}
    </ScrollView>
  );
}

const styles = StyleSheet.create({ row: { flexGrow: 0 }, chips: { gap: 8 } });
