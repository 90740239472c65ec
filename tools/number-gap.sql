-- Readies the copy of a book for the day on which it takes the book's place: papers that were given out meanwhile have numbers that
-- it doesn't know, and no new one may get them. A gap can be explained to a tax office, a number that was given twice can't.
INSERT INTO server_numbers
SELECT 'inv', max(CAST(substr(notes, 13) AS INTEGER))
FROM (SELECT notes FROM sales ORDER BY rowid DESC LIMIT 20000)
WHERE notes GLOB 'Receipt INV-[0-9]*' AND substr(notes, 13) NOT GLOB '*[^0-9]*' AND length(notes) < 22
HAVING count(*) > 0
ON CONFLICT DO UPDATE SET last = max(last, excluded.last);
UPDATE server_numbers SET last = last + 10000;
