/** Loads nothing: text uses the fonts of the device, so that a first visit on a slow line shows words at once. */
