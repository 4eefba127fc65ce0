# date=2024_03_05_14_07_09
# version=1.0.0
# algorithmVersion=1.0.0
# gc={"size":{"w":200,"h":200}}
# gc={"offset":{"x":0,"y":0}}
# gc={"start":{"x":0,"y":0.0000}}
# gc={"keys":["x","y"],"rm":1}
# timeConfig=
G90
G0 F3000
G4P1
M9064 B2
M9039 C2
# LR390-4 HEAD
G0 F180000
M4 S0
G1 F180000
G0 X0 Y0










G102
G91
G0Z1.2F600
G103
G90
G0 F180000



# LR390-4 VECTOR HEAD
# motion_start
G104 P3
G4P1
G22
G90
G0Q30

G4P1
M523P40

# blockConfig={"powerFactor": 0.5, "isVector": true, "crossDot": false} 
(cut.svg: power 500, speed 600, repeat 1)
G105
# LR390-4 VECTOR TAIL
# motion_end
# LR390-4 BITMAP HEAD
# motion_start




G4P1
G22
G0Q40

G4P1
M523P40

# blockConfig={"powerFactor":0.2,"overDist":0,"accel":5000,"density":10,"power":[0,200],"bitmapMode":"grayscale","crossDot":false,"startX":0,"isVector":false}
(fill.png: power 200, speed 4800, repeat 1)

# LR390-4 BITMAP TAIL
# motion_end
# LR390-4 BITMAP HEAD
# motion_start
G104 P2



G4P1
G22
G0Q30

G4P1
M523P10

# blockConfig={"powerFactor":0.6,"overDist":0,"accel":5000,"density":10,"power":[10,600],"bitmapMode":"grayscale","crossDot":false,"startX":0,"isVector":false}
(photo.png: power 600, speed 4800, repeat 1)
G105
# LR390-4 BITMAP TAIL
# motion_end
# END
# LR390-4 TAIL



G102
G91
G0Z-1.2F600
G103




G90
G0 S0
G0 F180000
G1 F180000
M536 U0
M6 P1

--- framing

# LR390-4 HEAD
G0 F180000
M4 S0
G1 F180000


M114 S1










# LR390-4 VECTOR HEAD
# motion_start


G21
G90
G0Q30

# blockConfig={"powerFactor": 0.125, "isVector": true, "crossDot": false} 
(border.svg: power 125, speed 1440000, repeat 1)

# LR390-4 VECTOR TAIL
# motion_end
# END
# LR390-4 TAIL






G90
G0 S0
G0 F180000
G1 F180000
M536 U0
M6 P1
